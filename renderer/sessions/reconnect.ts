import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { emitLinkLost } from "../state/session-lifecycle.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { findSessionTab } from "../state/tabs.ts";
import { t } from "../texts/index.ts";
import { serverOf } from "./connect.ts";

/** The connection that a session was made from, as it was saved last. */
export function connectionOf(sessionId: string): ConnectionConfig | undefined {
  const { sessions, connections } = useConnectionStore.getState();
  const session = sessions.get(sessionId);
  return connections.find(({ id }) => id === session?.connectionId) ?? session?.deletedConnection;
}

/** Keeps the connection of each open session that is deleted. The function returned ends this. */
export const keepDeletedConnections = (): (() => void) =>
  useConnectionStore.subscribe(({ connections, sessions, updateSession }, before) => {
    if (connections === before.connections) return;
    const saved = new Set(connections.map(({ id }) => id));
    for (const { id, connectionId } of sessions.values()) {
      const deletedConnection = before.connections.find((connection) => connection.id === connectionId);
      if (deletedConnection && !saved.has(connectionId)) updateSession(id, { deletedConnection });
    }
  });

/**
 * Reconnects an ended session under its id; its tab and terminal stay. Rejects when its connection is not known, or when
 * the core refuses to begin.
 */
export async function reconnectSession(sessionId: string): Promise<void> {
  const connection = connectionOf(sessionId);
  if (!connection) throw new Error(t("tabBar.connectionDeleted"));
  showConnecting(sessionId);
  showTarget(sessionId, connection);
  // A session that the page gave up by itself has had no such event from the core.
  emitLinkLost(sessionId, "connecting");
  await window.zyravik.ssh.reconnect(sessionId, connection);
}

/** The connection may have been edited since, and lead to another server. A title that the user gave the tab stays. */
function showTarget(sessionId: string, connection: ConnectionConfig): void {
  const { name, host } = connection;
  const server = serverOf(connection);
  const state = useConnectionStore.getState();
  // Elsewhere, the same paths are other files.
  if (state.sessions.get(sessionId)?.server !== server) useSftpStore.getState().clearSessionData(sessionId);
  const tab = findSessionTab(state, sessionId);
  if (tab && tab.title === state.sessions.get(sessionId)?.connectionName) state.updateTab(tab.id, { title: name });
  state.updateSession(sessionId, { connectionName: name, host, server });
}

/** Shows a session as it was before its first connection. */
export function showConnecting(sessionId: string): void {
  useConnectionStore.getState().updateSession(sessionId, {
    status: "connecting",
    error: undefined,
    connectedAt: undefined,
    disconnectedAt: undefined,
    disconnectReason: undefined,
    disconnectDetail: undefined,
  });
}
