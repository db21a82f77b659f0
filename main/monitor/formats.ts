const KIB = 1024;
const MIB = KIB * 1024;
const GIB = MIB * 1024;
const TIB = GIB * 1024;

/** Formats the transfer rate of a network interface. */
export function formatSpeed(bytesPerSecond: number): string {
  if (bytesPerSecond < 1) return "0B";
  if (bytesPerSecond < KIB) return `${bytesPerSecond.toFixed(0)}B`;
  if (bytesPerSecond < MIB) return `${(bytesPerSecond / KIB).toFixed(0)}K`;
  if (bytesPerSecond < GIB) return `${(bytesPerSecond / MIB).toFixed(1)}M`;
  return `${(bytesPerSecond / GIB).toFixed(1)}G`;
}

/** Formats the total traffic of a network interface. */
export function formatBytes(bytes: number): string {
  return bytes < TIB ? formatUpToGigabytes(bytes) : `${(bytes / TIB).toFixed(1)}T`;
}

/** Formats the memory usage of a process. */
export function formatTopMem(bytes: number): string {
  return bytes > 0 ? formatUpToGigabytes(bytes) : "0";
}

function formatUpToGigabytes(bytes: number): string {
  if (bytes < KIB) return `${bytes}B`;
  if (bytes < MIB) return `${(bytes / KIB).toFixed(0)}K`;
  if (bytes < GIB) return `${(bytes / MIB).toFixed(0)}M`;
  return `${(bytes / GIB).toFixed(1)}G`;
}
