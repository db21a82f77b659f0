import { randomUUID } from "node:crypto";
import type { CommandResult } from "./protocol.ts";
import { REQUEST_TIMEOUT_MS, type SessionRequests } from "./requests.ts";
import { post, type SessionTable } from "./session-table.ts";

/** For commands that may take any time, such as copying a directory tree. The wait ends earlier if the link is lost. */
export const LONG_COMMAND_TIMEOUT_MS = 24 * 60 * 60 * 1000;
/** How much later than the worker the core gives up, so that the worker's more precise error arrives first. */
const REPLY_MARGIN_MS = 5000;

/** The page draws what its commands print. Ten thousand sockets take some 1.5 MB. */
const MAX_PAGE_OUTPUT_BYTES = 4 * 1024 * 1024;

/** Runs commands on the server, without a terminal. */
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
    const link = await table.requireShell(sessionId, signal);
    const cancelId = randomUUID();
    const cancel = () => post(link, { type: "exec-cancel", cancelId });
    signal.addEventListener("abort", cancel);
    try {
      return await requests.send(sessionId, { ...message, cancelId }, timeoutMs + REPLY_MARGIN_MS);
    } finally {
      signal.removeEventListener("abort", cancel);
    }
  }

  return {
    /**
     * Returns the exit code and both outputs, even if the command has failed. Fails only if it could not run to its
     * end.
     */
    execWithStatus,
    /** For the page: returns the standard output. If the command has failed and printed an error, fails with that. */
    async exec(sessionId: string, cmd: string, timeoutMs = REQUEST_TIMEOUT_MS, isMinor = false): Promise<string> {
      const message = { type: "exec", cmd, timeoutMs, maxOutputBytes: MAX_PAGE_OUTPUT_BYTES, isMinor } as const;
      return outputOrFailure(await requests.send(sessionId, message, timeoutMs + REPLY_MARGIN_MS));
    },
  };
}

function outputOrFailure({ code, output, stderr }: CommandResult): string {
  if (code !== 0 && stderr) throw new Error(stderr);
  return output;
}
