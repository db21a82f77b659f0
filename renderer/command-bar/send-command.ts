import { useAppStore } from "../state/app-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { runCommandLine } from "../terminal/run-command-line.ts";
import { t } from "../texts/index.ts";

/** Runs a command line in the session's shell, or says why there is none. */
export function sendCommand(sessionId: string, command: string): void {
  const session = useConnectionStore.getState().sessions.get(sessionId);
  if (!session) return;
  if (session.status !== "connected" || session.hasFilesOnly) {
    const message = t(session.hasFilesOnly ? "terminal.filesOnly" : "commandInput.notConnectedCannotSend");
    useAppStore.getState().addNotification({ type: "warning", message, dedupeKey: "cmd-input-not-connected" });
    return;
  }
  runCommandLine(sessionId, command);
}
