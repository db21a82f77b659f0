import type { ReattachData } from "../../bridge/records/windows.ts";
import type { IpcEvent } from "./frame.ts";

/** What a detached window needs to restore the tab of a session, by session id. */
export const reattachDataMap = new Map<string, ReattachData>();

/** A detached window may claim the session that its own address names, while that session is being handed over. */
export function canClaimSessionFromUrl(event: IpcEvent, sessionId: string): boolean {
  return URL.parse(event.senderUrl)?.searchParams.get("sid") === sessionId && reattachDataMap.has(sessionId);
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
