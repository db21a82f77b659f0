const KIB = 1024;
const MIB = KIB * 1024;
const GIB = MIB * 1024;
const TIB = GIB * 1024;

/** A size in bytes as a short text, such as "412M" or "1.21G". */
export function formatSize(bytes: number): string {
  if (bytes < KIB) return `${bytes}B`;
  if (bytes < MIB) return `${(bytes / KIB).toFixed(0)}K`;
  if (bytes < GIB) return `${(bytes / MIB).toFixed(0)}M`;
  if (bytes < TIB) return `${(bytes / GIB).toFixed(2)}G`;
  return `${(bytes / TIB).toFixed(2)}T`;
}

/** A size beside another one. Where both are different but look alike, it is given in bytes. */
export function formatComparedSize(bytes: number, other = bytes): string {
  const isAlike = bytes !== other && formatSize(bytes) === formatSize(other);
  return isAlike ? `${bytes.toLocaleString("en-US")}B` : formatSize(bytes);
}

/** A rate in bytes per second as a short text, such as "1.8M"; the caller adds "/s". */
export function formatSpeed(bytesPerSecond: number): string {
  if (bytesPerSecond < KIB) return `${bytesPerSecond.toFixed(0)}B`;
  if (bytesPerSecond < MIB) return `${(bytesPerSecond / KIB).toFixed(0)}K`;
  if (bytesPerSecond < GIB) return `${(bytesPerSecond / MIB).toFixed(1)}M`;
  if (bytesPerSecond < TIB) return `${(bytesPerSecond / GIB).toFixed(1)}G`;
  return `${(bytesPerSecond / TIB).toFixed(1)}T`;
}

const TIME = { hour: "2-digit", minute: "2-digit", second: "2-digit", hourCycle: "h23" } as const;
const DATE = { year: "numeric", month: "2-digit", day: "2-digit" } as const;
/**
 * Made when they are first needed: that takes 10 ms for each, which every window would wait for. A format keeps the time
 * zone that it was made in, but a computer travels. So these show UTC, and get the local time as such.
 */
let timeFormat: Intl.DateTimeFormat | undefined;
let dateTimeFormat: Intl.DateTimeFormat | undefined;
const localAsUtc = (time: number): number => time - new Date(time).getTimezoneOffset() * 60_000;

/** A time of today, in the form that the file list uses. */
export function formatTime(time: number): string {
  timeFormat ??= new Intl.DateTimeFormat(undefined, { ...TIME, timeZone: "UTC" });
  return timeFormat.format(localAsUtc(time));
}

export function formatDateTime(time: number): string {
  dateTimeFormat ??= new Intl.DateTimeFormat(undefined, { ...DATE, ...TIME, timeZone: "UTC" });
  return dateTimeFormat.format(localAsUtc(time));
}
