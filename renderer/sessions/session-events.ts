import { type ErrorKind, errorFrom, isLoginRefusal } from "../../bridge/error-kinds.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import { logFailure } from "../state/page-log.ts";
import { emitLinkLost, emitLinkUp } from "../state/session-lifecycle.ts";
import { askHostKey, askLoginQuestion, askPassword, dropQuestions } from "../state/session-questions.ts";
import type { SessionEntry } from "../state/sessions.ts";
import { t } from "../texts/index.ts";
import { connectionOf, keepDeletedConnections } from "./reconnect.ts";

/** Keeps the window's sessions as the core reports them. */
export function followSessions(): () => void {
  const { ssh, rdp, tunnel } = window.zyravik;
  const subscriptions = [
    keepDeletedConnections(),
    ssh.onHostKeyVerify((sessionId, info) => askHostKey({ ...info, sessionId })),
    ssh.onLoginQuestion((sessionId, question) => askLoginQuestion({ ...question, sessionId })),
    ssh.onConnected((sessionId) =>
      changeStatus(sessionId, { status: "connected", connectedAt: Date.now(), disconnectedAt: undefined }),
    ),
    ssh.onFilesOnly((sessionId) => useConnectionStore.getState().updateSession(sessionId, { hasFilesOnly: true })),
    ssh.onRetrying((sessionId) => changeStatus(sessionId, { status: "connecting", disconnectedAt: undefined })),
    ssh.onError(showFailure),
    ssh.onClosed((sessionId, info) =>
      changeStatus(sessionId, {
        status: "disconnected",
        disconnectedAt: Date.now(),
        disconnectReason: info?.reason ?? "unknown_remote_close",
        ...(info?.reason === "connection_lost" && info.description && { disconnectDetail: info.description }),
      }),
    ),
    // A failed forward does not end the session.
    tunnel.onStatusChange((_tunnelId, _active, error, sentence) => {
      if (error) notify("error", errorMessage(errorFrom({ error, ...(sentence && { sentence }) })));
    }),
    // A Remote Desktop session has no tab that could show its failure.
    rdp.onError((sessionId, error) => {
      logFailure("RENDER", "rdp onError:", sessionId, error);
      notify("error", t("app.remoteDesktopFailed", { message: error }));
    }),
  ];
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe();
  };
}

function changeStatus(sessionId: string, updates: Partial<SessionEntry> & Pick<SessionEntry, "status">): void {
  const { updateSession } = useConnectionStore.getState();
  updateSession(sessionId, {
    hasFilesOnly: undefined,
    error: undefined,
    disconnectReason: undefined,
    disconnectDetail: undefined,
    ...updates,
  });
  if (updates.status === "connected") emitLinkUp(sessionId);
  else emitLinkLost(sessionId, updates.status);
}

export function showFailure(sessionId: string, error: string, kind?: ErrorKind, jumpHost?: number): void {
  logFailure("RENDER", "onError:", sessionId, error);
  const { updateSession } = useConnectionStore.getState();
  const connection = connectionOf(sessionId);
  if (connection && isLoginRefusal(kind)) {
    // The session goes on as "connecting" until the user has answered. If the page crashes before that, the next one
    // asks again because of the error.
    updateSession(sessionId, { error, refusal: { kind, jumpHost } });
    dropQuestions(sessionId);
    askPassword({ sessionId, connection, error, jumpHost, refusal: kind });
  } else {
    changeStatus(sessionId, { status: "error", error, disconnectedAt: Date.now() });
  }
}
