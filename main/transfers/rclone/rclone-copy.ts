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
  /** The source is a file or a folder. The target is the folder that gets the file, or the folder's content. */
  remotePath: string;
  localPath: string;
  transfers?: number;
  checkers?: number;
  bwLimit?: string;
}

export function buildArgs({ configFile, remoteName }: RcloneConfigFiles, options: RcloneTransferOptions): string[] {
  const { direction, transfers = 4, checkers = 8, bwLimit } = options;
  const remote = `${remoteName}:${options.remotePath}`;
  // rclone could take a relative path for an option or for another remote.
  const local = path.resolve(options.localPath);
  return [
    ...["--config", configFile, "copy", ...(direction === "download" ? [remote, local] : [local, remote])],
    ...["--transfers", String(transfers), "--checkers", String(checkers)],
    ...["--use-json-log", "--log-level", "INFO", "--stats", "1s", "--stats-one-line", "--stats-log-level", "NOTICE"],
    ...["--sftp-concurrency", String(transfers), "--multi-thread-streams", "4", "--buffer-size", "32M"],
    ...(bwLimit ? ["--bwlimit", bwLimit] : []),
    ...["--ask-password=false", "--ignore-checksum", "--ignore-size=false", "--create-empty-src-dirs", "--no-console"],
    // Links travel as files that tell their targets. Made into links again here, they would let a server write anywhere.
    ...(direction === "upload" ? ["--links"] : []),
  ];
}

/** Runs rclone, and settles when its process has ended. `stop` ends it early; it is aborted here if rclone stays silent. */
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
