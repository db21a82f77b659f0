/**
 * Lists the disks for any `df`. BusyBox prints a line feed in a mount point as it is, and any user may have chosen one:
 * where there is such a mount point, only those with plain names are asked for.
 */
export const PORTABLE_DISK_SCRIPT = `set --
if grep -q '[\\\\]012' /proc/mounts; then
  while read -r device mount rest; do
    case $mount in *[\\\\]*) ;; *) set -- "$@" "$mount" ;; esac
  done </proc/mounts
fi
LC_ALL=C df -kP "$@"`;

export interface RemoteDisk {
  device: string;
  mountPoint: string;
  /** Bytes, as those below. */
  total: number;
  used: number;
  free: number;
  /**
   * The figure of df. It counts only what ordinary users may fill, so a full disk has 100 even if some is kept for
   * root.
   */
  usagePercent: number;
}

/** A server could name more than anybody looks through. */
export const MAX_DISK_LINES = 1000;
/** Both names may hold blanks. A mount point that imitates a row stays part of its own. */
const DISK_ROW = /^(.*?\S)\s+(\d+)\s+(\d+)\s+(-?\d+)\s+(?:(\d+)%|-)\s+(\/.*)$/;

/** Reads df's table, one disk a line (`-P`), whether it counts bytes or blocks of 1024. */
export function parseDisks(output: string): RemoteDisk[] {
  const lines = output.split("\n", MAX_DISK_LINES);
  const unitBytes = /1024-blocks|1K-blocks/.test(lines[0] ?? "") ? 1024 : 1;
  return lines.flatMap((line) => {
    const [, device = "", total, used, free, percent = 0, mountPoint = ""] = DISK_ROW.exec(line) ?? [];
    const bytes = (count: string | undefined) => Number(count) * unitBytes;
    const sizes = { total: bytes(total), used: bytes(used), free: bytes(free) };
    return sizes.total > 0 ? { device, mountPoint, ...sizes, usagePercent: Number(percent) } : [];
  });
}
