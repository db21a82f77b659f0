import type { CommandResult } from "./protocol.ts";
import { REQUEST_TIMEOUT_MS, type SessionRequests } from "./requests.ts";

/** What the worker gets beyond a command's own time, so that its answer comes before ours. */
const REPLY_MARGIN_MS = 5000;

/** Commands that run once on the server, without a terminal. */
export function createCommands(requests: SessionRequests) {
  const execWithStatus = (sessionId: string, cmd: string, timeoutMs = REQUEST_TIMEOUT_MS): Promise<CommandResult> =>
    requests.send(sessionId, { type: "exec", cmd, timeoutMs }, timeoutMs + REPLY_MARGIN_MS);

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
