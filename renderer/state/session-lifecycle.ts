import { logFailure } from "./page-log.ts";

import type { SessionEntry } from "./sessions.ts";

/*
 * Code that keeps data per session registers here, beside that data, when to release it. A listener may be called again
 * for the same session, and for one that it knows nothing of. Each `on…` returns the function that unsubscribes.
 */

type Listener<Details extends unknown[]> = (sessionId: string, ...details: Details) => unknown;

/** "connecting" while the core retries by itself. */
export type LinkLostStatus = Exclude<SessionEntry["status"], "connected">;

/** The session is connected, for the first time or again. */
export const [onLinkUp, emitLinkUp] = sessionEvent("link up");

/** The session's server can no longer be reached. Its tab stays, and the link may come back under the same id. */
export const [onLinkLost, emitLinkLost] = sessionEvent<[status: LinkLostStatus]>("link lost");

/** The session's tab has gone from this window, closed or moved to another: nothing of it is needed here any more. */
export const [onSessionReleased, releaseSession] = sessionEvent("released");

function sessionEvent<Details extends unknown[] = []>(name: string) {
  const listeners = new Set<Listener<Details>>();

  function subscribe(listener: Listener<Details>): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }

  /** Calls every listener at once, each even if another throws or rejects. */
  function emit(sessionId: string, ...details: Details): void {
    const call = async (listener: Listener<Details>) => listener(sessionId, ...details);
    for (const listener of [...listeners])
      call(listener).catch((error) => logFailure("session", `a listener to "${name}" failed:`, error));
  }

  return [subscribe, emit] as const;
}
