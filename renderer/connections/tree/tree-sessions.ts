import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { errorMessage } from "../../state/error-message.ts";
import type { SessionEntry } from "../../state/sessions.ts";
import { type ConnectOptions, useConnect } from "../../terminal/connect.ts";
import { t } from "../../texts/index.ts";
import { tell } from "./tree-actions.ts";

/** Opens a saved connection in the tab named, or else in the tab in front if that is empty. */
export function useConnectFromTree({ targetTabId, onAfterConnect }: ConnectOptions) {
  const connect = useConnect();
  const handleConnect = async (connection: ConnectionConfig): Promise<void> => {
    const { tabs, activeTabId } = useConnectionStore.getState();
    const emptyTab = tabs.find(({ id, kind }) => id === activeTabId && kind === "empty");
    try {
      await connect(connection, { targetTabId: targetTabId ?? emptyTab?.id, onAfterConnect });
    } catch (error) {
      console.error("Connection failed:", error);
      throw error;
    }
  };
  /** For a single connection, whose failure nobody else reports. */
  const connectAndTell = (connection: ConnectionConfig): Promise<void> =>
    handleConnect(connection).catch((error) =>
      tell("error", `${t("connectionTree.connectionFailed")}: ${errorMessage(error) || String(error)}`),
    );
  return { handleConnect, connectAndTell };
}

/** Ends the first of a connection's sessions that is in one of these states; its tab stays, to connect again from. */
export async function disconnect(connection: ConnectionConfig, ...states: SessionEntry["status"][]): Promise<void> {
  const sessions = [...useConnectionStore.getState().sessions.values()];
  const session = sessions.find(
    ({ connectionId, status }) => connectionId === connection.id && states.includes(status),
  );
  if (session) await window.zyravik.ssh.disconnect(session.id);
}
