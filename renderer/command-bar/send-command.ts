import { useAppStore } from "../state/app-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { syncCwdFromCommand } from "../terminal/working-directory.ts";
import { t } from "../texts/index.ts";

/** Hands a command line to the session's shell, as it is, and keeps it in the history. */
export function sendCommand(sessionId: string, command: string): void {
  const session = useConnectionStore.getState().sessions.get(sessionId);
  if (!session) return;
  const { addCommandHistory, addNotification } = useAppStore.getState();
  if (session.status !== "connected") {
    const message = t("commandInput.notConnectedCannotSend");
    addNotification({ type: "warning", message, dedupeKey: "cmd-input-not-connected" });
    return;
  }
  syncCwdFromCommand(sessionId, command);
  window.zyravik.ssh.write(sessionId, `${command}\r`);
  addCommandHistory(command, sessionId, session.connectionName || session.host);
}
