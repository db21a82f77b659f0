import { spawn } from "node:child_process";
import { once } from "node:events";
import path from "node:path";
import { createInterface } from "node:readline";
import type { RcloneProgress } from "../../../bridge/records/transfers.ts";
import { debugLog } from "../../utils/logs.ts";
import type { RcloneConfigFiles } from "./config-files.ts";
import { parseProgress } from "./log-lines.ts";

const STARTUP_TIMEOUT_MS = 30_000;
const KILL_AFTER_MS = 3000;

export interface RcloneTransferOptions {
  direction: "download" | "upload";
  /**
   * The source is a file or a folder. The target is a folder, into which the file or the source's contents are copied.
   */
  remotePath: string;
  localPath: string;
  transfers?: number;
  checkers?: number;
  bwLimit?: string;
}

export function buildArgs({ configFile, remoteName }: RcloneConfigFiles, options: RcloneTransferOptions): string[] {
  const { direction, transfers = 4, checkers = 8, bwLimit } = options;
  const remote = `${remoteName}:${options.remotePath}`;
  // rclone could interpret a relative path as an option or as another remote.
  const local = path.resolve(options.localPath);
  return [
    ...["--config", configFile, "copy", ...(direction === "download" ? [remote, local] : [local, remote])],
    ...["--transfers", String(transfers), "--checkers", String(checkers)],
    ...["--use-json-log", "--log-level", "INFO", "--stats", "1s", "--stats-one-line", "--stats-log-level", "NOTICE"],
    ...["--sftp-concurrency", String(transfers), "--multi-thread-streams", "4", "--buffer-size", "32M"],
    ...(bwLimit ? ["--bwlimit", bwLimit] : []),
    ...["--ask-password=false", "--ignore-checksum", "--ignore-size=false", "--create-empty-src-dirs", "--no-console"],
    // With this option, rclone copies links as text files and turns such files into links again. In a download, a
    // server could use them to write anywhere on this machine.
    ...(direction === "upload" ? ["--links"] : []),
  ];
}

/**
 * Runs rclone until its process has ended. Aborting `stop` ends the process early; this also happens here if rclone
 * prints nothing after its start.
 */
export async function runRclone(
  program: string,
  args: string[],
  stop: AbortController,
  onProgress: (progress: Partial<RcloneProgress>) => void,
): Promise<void> {
  stop.signal.throwIfAborted();
  debugLog("rclone", `Command: ${program} ${args.join(" ")}`);
  const child = spawn(program, args, {
    stdio: ["ignore", "ignore", "pipe"],
    windowsHide: true,
    env: { ...process.env, TERM: "dumb", NO_COLOR: "1" },
  });

  const timeOut = () => stop.abort(new Error("rclone connection timeout (30s with no output)"));
  const startupTimer = setTimeout(timeOut, STARTUP_TIMEOUT_MS);
  child.stderr.once("data", () => clearTimeout(startupTimer));
  let killTimer: NodeJS.Timeout | undefined;
  stop.signal.addEventListener("abort", () => {
    if (child.kill("SIGTERM")) killTimer = setTimeout(() => child.kill("SIGKILL"), KILL_AFTER_MS);
  });

  let lastError: string | undefined;
  createInterface({ input: child.stderr }).on("line", (line) => {
    const { progress, error } = parseProgress(line);
    if (error) lastError = error;
    if (progress) onProgress(progress);
  });
  try {
    const [code, signal] = await once(child, "close");
    if (code !== 0) throw new Error(lastError ?? `rclone exited with code ${code ?? signal}`);
  } finally {
    clearTimeout(startupTimer);
    clearTimeout(killTimer);
  }
}
