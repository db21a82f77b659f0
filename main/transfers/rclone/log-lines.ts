import { z } from "zod";
import type { RcloneProgress } from "../../../bridge/records/transfers.ts";

export const INITIAL_PROGRESS: RcloneProgress = {
  transferred: 0,
  totalBytes: 0,
  speed: 0,
  eta: "-",
  filesTransferred: 0,
  filesTotal: 0,
  status: "running",
  checking: true,
};

const count = z.number().catch(0);
const logLineSchema = z.object({
  level: z.string().catch(""),
  msg: z.string().catch(""),
  stats: z
    .object({ bytes: count, totalBytes: count, speed: count, transfers: count, totalTransfers: count })
    .optional(),
});

/** Parses one line of rclone's log. Fatal errors are logged as plain text, even if rclone was told to write JSON. */
export function parseProgress(line: string): { progress?: Partial<RcloneProgress>; error?: string } {
  const entry = logLineSchema.safeParse(parseJson(line)).data;
  if (!entry) return { error: line.replace(/^\d{4}\/\d\d\/\d\d \d\d:\d\d:\d\d /, "").trim() };
  const { level, msg, stats } = entry;
  if (!stats) {
    const isFailure = level === "warning" ? /error|failed/.test(msg) : ["error", "critical", "fatal"].includes(level);
    return isFailure ? { error: msg.trim() } : {};
  }
  return {
    progress: {
      transferred: stats.bytes,
      totalBytes: stats.totalBytes,
      speed: Math.round(stats.speed),
      eta: msg.match(/ETA\s*(\S+)/)?.[1] ?? "-",
      filesTransferred: stats.transfers,
      filesTotal: stats.totalTransfers,
      checking: false,
    },
  };
}

function parseJson(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return undefined; // The caller treats the line as an error message.
  }
}
