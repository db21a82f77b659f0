import { runCleanups, Scope } from "../utils/scope.ts";
import { sshManager } from "./manager.ts";

type SessionOpenedListener = (sessionId: string, scope: Scope) => void;

const sessionScopes = new Map<string, Scope>();
const sessionOpenedListeners: SessionOpenedListener[] = [];
const beforeDisconnectListeners: ((sessionId: string) => Promise<void>)[] = [];

/**
 * The scope of a session. It outlasts disconnects and reconnects, and ends after the last link, when the tab or its
 * window is closed.
 */
export const sessionScope = (sessionId: string): Scope =>
  sessionScopes.get(sessionId) ?? Scope.ended(`session ${sessionId}`);

/** For services that keep something for each session. The listener is called once for each, before its first link. */
export function onSessionOpened(listener: SessionOpenedListener): void {
  sessionOpenedListeners.push(listener);
}

/**
 * For services that must clean up on the server before a link is closed on purpose. The listener has to limit its own
 * time.
 */
export function onBeforeDisconnect(listener: (sessionId: string) => Promise<void>): void {
  beforeDisconnectListeners.push(listener);
}

export async function disconnectSession(sessionId: string): Promise<void> {
  const cleanups = beforeDisconnectListeners.map((listener) => () => listener(sessionId));
  await runCleanups(`disconnecting ${sessionId}`, cleanups);
  await sshManager.disconnect(sessionId);
}

/** The ids of all sessions whose scope has not ended, connected or not. */
export const openSessionIds = (): string[] => [...sessionScopes.keys()];

/** Does nothing if the session already has a scope. */
export function openSessionScope(sessionId: string): void {
  if (sessionScopes.has(sessionId)) return;
  const scope = new Scope(`session ${sessionId}`);
  sessionScopes.set(sessionId, scope);
  for (const listener of sessionOpenedListeners) listener(sessionId, scope);
}

export async function endSessionScope(sessionId: string): Promise<void> {
  const scope = sessionScopes.get(sessionId);
  sessionScopes.delete(sessionId);
  await scope?.end();
}
