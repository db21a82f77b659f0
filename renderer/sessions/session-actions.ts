import { useConnectionStore } from "../state/connection-store.ts";
import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import { t } from "../texts/index.ts";
import { openSession } from "./connect.ts";
import { connectionOf, reconnectSession } from "./reconnect.ts";

/** Reconnects a session under its id. If the core refuses, the session stays disconnected and the user is notified. */
export async function restartSession(sessionId: string): Promise<void> {
  try {
    await reconnectSession(sessionId);
  } catch (reason) {
    const error = errorMessage(reason) || t("tabBar.reconnectFailed");
    useConnectionStore.getState().updateSession(sessionId, {
      status: "disconnected",
      error,
      disconnectedAt: Date.now(),
    });
    notify("error", error);
  }
}

/** Opens a second session of the same connection in a tab of its own. */
export async function cloneSession(sessionId: string): Promise<void> {
  const connection = connectionOf(sessionId);
  if (!connection) return notify("error", t("tabBar.connectionDeleted"));
  try {
    await openSession(connection);
  } catch (reason) {
    const error = errorMessage(reason) || String(reason);
    notify("error", t("tabBar.cloneFailed", { error }));
  }
}
