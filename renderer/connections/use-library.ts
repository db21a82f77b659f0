import { useEffect, useState } from "react";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import { type ConnectOptions, useConnect } from "../sessions/connect.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import { logFailure } from "../state/page-log.ts";
import { startContent } from "../state/start-content.ts";
import { t } from "../texts/index.ts";

/** Reads the library again when the view that uses it appears. */
export function useFreshLibrary(): { isLoaded: boolean; failure: string | undefined } {
  const [isLoaded, setLoaded] = useState(startContent !== undefined);
  const [failure, setFailure] = useState<string>();
  useEffect(() => {
    useConnectionStore
      .getState()
      .loadConnections()
      .then(
        () => setLoaded(true),
        (error) => {
          logFailure("connections", "Failed to load connections:", error);
          const message = t("connectionHistory.loadFailed", { message: errorMessage(error) || String(error) });
          setFailure(message);
          notify("error", message);
        },
      );
  }, []);
  return { isLoaded, failure };
}

/** Opens a saved connection in the tab named, or else in the tab in front if that is empty. */
export function useConnectFromLibrary({ targetTabId, onAfterConnect }: ConnectOptions = {}) {
  const connect = useConnect();
  const handleConnect = async (
    connection: ConnectionConfig,
    onSession?: ConnectOptions["onSession"],
  ): Promise<void> => {
    try {
      await connect(connection, { targetTabId: targetTabId ?? emptyTabInFront(), onAfterConnect, onSession });
    } catch (error) {
      logFailure("connections", "Connection failed:", error);
      throw error;
    }
  };
  /** Also notifies the user of a failure. The caller of `handleConnect` does that itself. */
  const connectAndNotify = (connection: ConnectionConfig): Promise<void> =>
    handleConnect(connection).catch((error) =>
      notify("error", `${t("connectionTree.connectionFailed")}: ${errorMessage(error) || String(error)}`),
    );
  return { handleConnect, connectAndNotify };
}

/** The tab that a new session takes over, if there is one. */
export function emptyTabInFront(): string | undefined {
  const { tabs, activeTabId } = useConnectionStore.getState();
  return tabs.find(({ id, kind }) => id === activeTabId && kind === "empty")?.id;
}
