import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import { useAppStore } from "../../state/app-store.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { errorMessage } from "../../state/error-message.ts";
import type { SessionEntry } from "../../state/sessions.ts";
import { t } from "../../texts/index.ts";

/** The session in front with its saved connection, when there are both. */
function activeSession(): { session: SessionEntry; connection: ConnectionConfig } | null {
  const { tabs, activeTabId, sessions, connections } = useConnectionStore.getState();
  const tab = tabs.find(({ id }) => id === activeTabId);
  const session = tab?.kind === "session" ? sessions.get(tab.sessionId) : undefined;
  const connection = connections.find(({ id }) => id === session?.connectionId);
  return session && connection ? { session, connection } : null;
}

export async function reconnectActiveSession(): Promise<void> {
  const active = activeSession();
  if (!active) return;
  const { updateSession } = useConnectionStore.getState();
  const { session, connection } = active;
  const fresh = { error: undefined, connectedAt: undefined, disconnectedAt: undefined, disconnectReason: undefined };
  updateSession(session.id, { status: "connecting", ...fresh });
  try {
    await window.zyravik.ssh.reconnect(session.id, connection);
  } catch (reason) {
    const message = errorMessage(reason) || t("app.reconnectFailed");
    updateSession(session.id, { status: "disconnected", error: message, disconnectedAt: Date.now() });
    useAppStore.getState().addNotification({ type: "error", message });
  }
}

/** Opens a second session of the connection in front, in a tab of its own. */
export async function cloneActiveSession(): Promise<void> {
  const connection = activeSession()?.connection;
  if (!connection) return;
  const { addSession, addTab } = useConnectionStore.getState();
  try {
    const id = await window.zyravik.ssh.connect(connection);
    const { id: connectionId, name, host, type } = connection;
    addSession({ id, connectionId, connectionName: name, host, status: "connecting", cols: 120, rows: 40 });
    addTab({ id: `${id}-tab`, kind: "session", sessionId: id, title: name, icon: type });
  } catch (reason) {
    const error = errorMessage(reason) || String(reason);
    useAppStore.getState().addNotification({ type: "error", message: t("tabBar.cloneFailed", { error }) });
  }
}
