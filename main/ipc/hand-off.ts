import type { IpcEvent } from "./frame.ts";

/** A session whose tab is on its way to another window. */
export interface SessionHandoff {
  /** The page that is to take the tab, once its window exists. */
  readonly targetPageId: number | undefined;
  /** Takes the tab's state from the window that it leaves, then makes the target page the session's owner. */
  claim(): Promise<void>;
}

/** By session id, for as long as the hand-off is pending. */
export const sessionHandoffs = new Map<string, SessionHandoff>();

/** A detached window may claim the session that its own address names, while that session is being handed over to it. */
export function canClaimSessionFromUrl(event: IpcEvent, sessionId: string): boolean {
  const isNamed = URL.parse(event.senderUrl)?.searchParams.get("sid") === sessionId;
  return isNamed && sessionHandoffs.get(sessionId)?.targetPageId === event.pageId;
}

type HandOffListener = (sessionId: string, pageId: number) => void;
const handOffListeners: HandOffListener[] = [];

/** For a service whose work for a session goes with it to another page. */
export function onSessionHandedOff(listener: HandOffListener): void {
  handOffListeners.push(listener);
}

/** Called once the page owns the session. */
export function notifySessionHandedOff(sessionId: string, pageId: number): void {
  for (const listener of handOffListeners) listener(sessionId, pageId);
}
