import { coreFailure } from "../../bridge/error-kinds.ts";
import { shellQuote } from "../../bridge/shell-quote.ts";
import { sshManager } from "../ssh/manager.ts";
import type { CommandResult } from "../ssh/protocol.ts";
import { withoutStagingNames } from "./staging.ts";

/**
 * Returns the standard output. Fails on any exit code but 0, even without an error message, so that incomplete work is
 * never taken for complete.
 */
export async function runRemoteCommand(
  sessionId: string,
  command: string,
  timeoutMs?: number,
  signal?: AbortSignal,
): Promise<string> {
  return outputOf(await sshManager.execWithStatus(sessionId, command, timeoutMs, signal));
}

/** Returns the standard output, or fails as `runRemoteCommand` does. */
export function outputOf({ code, output, stderr }: CommandResult): string {
  if (code === 0) return output;
  if (stderr.trim()) throw new Error(withoutStagingNames(stderr.trim()));
  if (code === undefined) throw coreFailure("远程命令被中止");
  throw coreFailure("远程命令失败，退出码 {}", { values: [code] });
}

/** Prefixes a relative path with "./", so that it cannot be taken for an option, or for tar's "host:file" syntax. */
export const quotePath = (path: string): string => shellQuote(path.startsWith("/") ? path : `./${path}`);
