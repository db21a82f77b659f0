/*
 * Reads byte counts from text in the format of /proc/meminfo, whose figures are in kB, and takes
 * as used whatever the first plausible estimate of available memory leaves of the total.
 */
import type { MonitorData } from "../../../bridge/records/monitoring.ts";
import { numberOrZero } from "../fields.ts";

export function parseMemory(meminfo: string): MonitorData["memory"] {
  // The pattern is not tied to the start of a line, so "Cached" also fits "SwapCached:". The first
  // match counts, and the kernel prints Cached first.
  const bytesOf = (key: string) => numberOrZero(new RegExp(`${key}:\\s+(\\d+)`).exec(meminfo)?.[1]) * 1024;
  const total = bytesOf("MemTotal");
  const free = bytesOf("MemFree");
  const buffers = bytesOf("Buffers");
  const cached = bytesOf("Cached");
  const swapTotal = bytesOf("SwapTotal");
  const swapFree = bytesOf("SwapFree");
  // Kernels before 3.14 do not report MemAvailable, and some containers report that of the whole host.
  const available = [bytesOf("MemAvailable"), free + buffers + cached, free].find(
    (bytes) => bytes > 0 && bytes <= total,
  );
  const used = total - (available ?? 0);
  return {
    total,
    used,
    free,
    buffers,
    cached,
    swapTotal,
    swapUsed: Math.max(0, swapTotal - swapFree),
    swapFree,
    usagePercent: total > 0 ? Math.round((used / total) * 100) : 0,
    timestamp: Date.now(),
  };
}
