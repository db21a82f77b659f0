import { onSessionReleased } from "./session-lifecycle.ts";

/** The sessions whose tabs are on their way to another page, and when each has gone or has stayed after all. */
const leaving = new Map<string, PromiseWithResolvers<void>>();

export const isLeaving = (sessionId: string): boolean => leaving.has(sessionId);

/** Call this before the session's state is captured: the page that gets the tab goes on with what has not begun here. */
export function noteLeaving(sessionId: string): void {
  if (!leaving.has(sessionId)) leaving.set(sessionId, Promise.withResolvers());
}

/** Call this when the tab stays. */
export function endLeaving(sessionId: string): void {
  leaving.get(sessionId)?.resolve();
  leaving.delete(sessionId);
}

/** Completes at once unless the session's tab is on its way. */
export const untilMoveEnds = async (sessionId: string): Promise<void> => leaving.get(sessionId)?.promise;

onSessionReleased(endLeaving);
