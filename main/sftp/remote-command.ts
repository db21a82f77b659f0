import { coreFailure } from "../../bridge/error-kinds.ts";
import { shellQuote } from "../../bridge/shell-quote.ts";
import { sshManager } from "../ssh/manager.ts";
import { withoutStagingNames } from "./staging.ts";

/** Gives the standard output. Fails on every exit but 0, also a silent one: half-done work must not pass for done. */
export async function runRemoteCommand(
  sessionId: string,
  command: string,
  timeoutMs?: number,
  signal?: AbortSignal,
): Promise<string> {
  const { code, output, stderr } = await sshManager.execWithStatus(sessionId, command, timeoutMs, signal);
  if (code === 0) return output;
  if (stderr.trim()) throw new Error(withoutStagingNames(stderr.trim()));
  if (code === undefined) throw coreFailure("远程命令被中止");
  throw coreFailure("远程命令失败，退出码 {}", { values: [code] });
}

/** A relative path must not pass for an option, nor for tar's "host:file". */
export const quotePath = (path: string): string => shellQuote(path.startsWith("/") ? path : `./${path}`);
