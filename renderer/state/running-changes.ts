/** How many moves, copies, archives and the like are under way on the server, by session id. */
const running = new Map<string, number>();

/** How many of them would be cut off if the session ended. */
export const countRunningChanges = (sessionId: string): number => running.get(sessionId) ?? 0;

type Listener = (sessionId: string) => void;
const listeners = new Set<Listener>();

/** Calls the listener when a change begins or ends. The function returned ends that. */
export function onRunningChanges(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Counts a change to a server's files until it is done, so that the user is asked before its session ends. */
export async function countChange<Result>(sessionId: string, change: Promise<Result>): Promise<Result> {
  const setCount = (count: number) => {
    if (count > 0) running.set(sessionId, count);
    else running.delete(sessionId);
    for (const listener of listeners) listener(sessionId);
  };
  setCount(countRunningChanges(sessionId) + 1);
  try {
    return await change;
  } finally {
    setCount(countRunningChanges(sessionId) - 1);
  }
}
