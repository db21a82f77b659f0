import type { IpcEvent } from "./frame.ts";

/** A session whose tab is being moved to another window. */
export interface SessionHandoff {
  /** The page that will receive the tab, once its window exists. */
  readonly targetWindowId: number | undefined;
  /** Gets the tab's state from its previous window, and then makes the target page the session's owner. */
  claim(): Promise<void>;
}

/** The pending hand-offs, by session id. */
export const sessionHandoffs = new Map<string, SessionHandoff>();

/**
 * Whether a detached window may claim the session that is named in its URL. It may only while that session is being
 * handed over to it.
 */
export function canClaimSessionFromUrl(event: IpcEvent, sessionId: string): boolean {
  const isNamed = URL.parse(event.senderUrl)?.searchParams.get("sid") === sessionId;
  return isNamed && sessionHandoffs.get(sessionId)?.targetWindowId === event.windowId;
}

type HandOffListener = (sessionId: string, windowId: number) => void;
const handOffListeners: HandOffListener[] = [];

/** Registers a listener for services that must move their work for a session to its new page. */
export function onSessionHandedOff(listener: HandOffListener): void {
  handOffListeners.push(listener);
}

/** Call this once the page owns the session. */
export function notifySessionHandedOff(sessionId: string, windowId: number): void {
  for (const listener of handOffListeners) listener(sessionId, windowId);
}
