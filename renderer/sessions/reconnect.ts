import { useConnectionStore } from "../state/connection-store.ts";
import { emitLinkLost } from "../state/session-lifecycle.ts";

/**
 * Reconnects an ended session under its id; its tab and terminal stay. False when its saved connection is gone. Rejects
 * when the core refuses to begin.
 */
export async function reconnectSession(sessionId: string): Promise<boolean> {
  const { sessions, connections } = useConnectionStore.getState();
  const connection = connections.find(({ id }) => id === sessions.get(sessionId)?.connectionId);
  if (!connection) return false;
  showConnecting(sessionId);
  // A session that the page gave up by itself has had no such event from the core.
  emitLinkLost(sessionId, "connecting");
  await window.zyravik.ssh.reconnect(sessionId, connection);
  return true;
}

/** Shows a session as it was before its first connection. */
export function showConnecting(sessionId: string): void {
  useConnectionStore.getState().updateSession(sessionId, {
    status: "connecting",
    error: undefined,
    connectedAt: undefined,
    disconnectedAt: undefined,
    disconnectReason: undefined,
  });
}
