import type { DiskPartition } from "../../../bridge/records/monitoring.ts";
import { fieldsOf, numberOrZero } from "../fields.ts";

/** Reads df's table, whether it counts bytes or blocks of 1024. */
export function parseDiskOutput(output: string): DiskPartition[] {
  const lines = output.split("\n").filter(Boolean);
  const unit = /1024-blocks|1K-blocks|1024-块/i.test(lines[0] ?? "") ? 1024 : 1;
  return lines.flatMap((line) => {
    const fields = fieldsOf(line);
    const [device = ""] = fields;
    if (fields.length < 6 || device === "Filesystem" || device === "文件系统") return [];
    const [total = 0, used = 0, free = 0] = fields.slice(1, 4).map((field) => numberOrZero(field) * unit);
    if (total <= 0) return [];
    const usagePercent = Math.round((used / total) * 100);
    return { device, mountPoint: mountPointOf(fields), filesystem: device, total, used, free, usagePercent };
  });
}

/** All that follows the percentage, since a mount point may hold blanks. */
function mountPointOf(fields: string[]): string {
  const percentage = fields.findIndex((field, index) => index >= 4 && field.endsWith("%"));
  return (percentage >= 0 && fields.slice(percentage + 1).join(" ")) || (fields[5] ?? "");
}
