import { useAppStore } from "../state/app-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { sendCommandLine } from "../terminal/sent-text.ts";
import { syncCwdFromCommand } from "../terminal/working-directory.ts";
import { t } from "../texts/index.ts";

/** Hands a command line to the session's shell, and keeps it in the history. */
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
  sendCommandLine(sessionId, command);
  addCommandHistory(command, sessionId, session.connectionName || session.host);
}
