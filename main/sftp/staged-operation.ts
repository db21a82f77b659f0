import { sessionUnavailableError } from "../ssh/lost-session.ts";
import { onBeforeDisconnect } from "../ssh/scopes.ts";
import { stopAtQuit } from "../utils/stop-at-quit.ts";
import { waitAtMost } from "../utils/time-limit.ts";
import { CLEANUP_TIMEOUT_MS, connectionIdFor, type Removal, removeOrPostpone } from "./remote-cleanup.ts";

interface StagedOperation {
  sessionId: string;
  stop: AbortController;
  completion: Promise<unknown>;
}

const running = new Set<StagedOperation>();

/**
 * Runs work that fills a staging path on a server and then puts it in place. When the work fails, `discard` removes
 * what it has staged: at once, or when the connection is up again. The signal aborts before the link is closed on
 * purpose; a command that nobody stops would run on and fill a path that nobody removes.
 */
export async function runStaged<Result>(
  sessionId: string,
  work: (signal: AbortSignal) => Promise<Result>,
  discard: Removal,
): Promise<Result> {
  const owner = { sessionId, connectionId: connectionIdFor(sessionId) };
  const stop = new AbortController();
  const completion = work(stop.signal).catch(async (error) => {
    await removeOrPostpone(owner, discard);
    throw stop.signal.aborted ? stop.signal.reason : error;
  });
  const operation = { sessionId, stop, completion };
  running.add(operation);
  try {
    return await completion;
  } finally {
    running.delete(operation);
  }
}

async function stopOperations(operations: StagedOperation[]): Promise<void> {
  for (const { stop } of operations) stop.abort(sessionUnavailableError("SSH disconnected"));
  await waitAtMost(CLEANUP_TIMEOUT_MS, Promise.allSettled(operations.map(({ completion }) => completion)));
}

onBeforeDisconnect((sessionId) => stopOperations([...running].filter((one) => one.sessionId === sessionId)));
stopAtQuit("services", () => stopOperations([...running]));
