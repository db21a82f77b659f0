import { randomUUID } from "node:crypto";
import type { CommandResult } from "./protocol.ts";
import { REQUEST_TIMEOUT_MS, type SessionRequests } from "./requests.ts";
import { post, type SessionTable } from "./session-table.ts";

/** For a command that takes as long as it takes, such as one that works through a tree: a lost link ends the wait. */
export const LONG_COMMAND_TIMEOUT_MS = 24 * 60 * 60 * 1000;
/** What the worker gets beyond a command's own time, so that its answer comes before ours. */
const REPLY_MARGIN_MS = 5000;

/** Commands that run once on the server, without a terminal. */
export function createCommands(table: SessionTable, requests: SessionRequests) {
  async function execWithStatus(
    sessionId: string,
    cmd: string,
    timeoutMs = REQUEST_TIMEOUT_MS,
    signal?: AbortSignal,
  ): Promise<CommandResult> {
    const message = { type: "exec", cmd, timeoutMs } as const;
    if (!signal) return requests.send(sessionId, message, timeoutMs + REPLY_MARGIN_MS);
    signal.throwIfAborted();
    const [link, cancelId] = [table.requireConnected(sessionId), randomUUID()];
    const cancel = () => post(link, { type: "exec-cancel", cancelId });
    signal.addEventListener("abort", cancel);
    try {
      return await requests.send(sessionId, { ...message, cancelId }, timeoutMs + REPLY_MARGIN_MS);
    } finally {
      signal.removeEventListener("abort", cancel);
    }
  }

  return {
    /** Gives the exit code and both outputs, however the command ended. Fails only when it could not run to its end. */
    execWithStatus,
    /** Gives the standard output. Fails with the error output of a command that failed and said why. */
    exec: async (sessionId: string, cmd: string, timeoutMs?: number): Promise<string> =>
      outputOrFailure(await execWithStatus(sessionId, cmd, timeoutMs)),
  };
}

function outputOrFailure({ code, output, stderr }: CommandResult): string {
  if (code !== 0 && stderr) throw new Error(stderr);
  return output;
}
