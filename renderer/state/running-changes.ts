/** How many moves, copies, archives and the like are under way on the server, by session id. */
const running = new Map<string, number>();

/** How many of them would be cut off if the session ended. */
export const countRunningChanges = (sessionId: string): number => running.get(sessionId) ?? 0;

/** Counts a change to a server's files until it is done, so that the user is asked before its session ends. */
export async function countChange<Result>(sessionId: string, change: Promise<Result>): Promise<Result> {
  running.set(sessionId, countRunningChanges(sessionId) + 1);
  try {
    return await change;
  } finally {
    const left = countRunningChanges(sessionId) - 1;
    if (left > 0) running.set(sessionId, left);
    else running.delete(sessionId);
  }
}
