import { useAppStore } from "../state/app-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { runCommandLine } from "../terminal/run-command-line.ts";
import { t } from "../texts/index.ts";

/** Runs a command line in the session's shell, or says that it is not connected. */
export function sendCommand(sessionId: string, command: string): void {
  const session = useConnectionStore.getState().sessions.get(sessionId);
  if (!session) return;
  if (session.status !== "connected") {
    const message = t("commandInput.notConnectedCannotSend");
    useAppStore.getState().addNotification({ type: "warning", message, dedupeKey: "cmd-input-not-connected" });
    return;
  }
  runCommandLine(sessionId, command);
}
