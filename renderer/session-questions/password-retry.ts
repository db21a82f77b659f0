import { useConnectionStore } from "../state/connection-store.ts";
import { errorMessage } from "../state/error-message.ts";
import type { PasswordRetryInfo } from "../state/session-questions.ts";

/** Tries the session again with another password. That is kept with the connection, if wanted, once it has let us in. */
export async function retryWithPassword(
  { sessionId, connection }: PasswordRetryInfo,
  password: string,
  isRemembered: boolean,
): Promise<void> {
  const { updateSession } = useConnectionStore.getState();
  const sealed = isRemembered ? window.zyravik.system.encryptPassword(password).catch(() => "") : "";
  updateSession(sessionId, {
    status: "connecting",
    error: undefined,
    connectedAt: undefined,
    disconnectedAt: undefined,
    disconnectReason: undefined,
  });
  try {
    await window.zyravik.ssh.reconnect(sessionId, { ...connection, password, authMethod: "password" });
  } catch (error) {
    updateSession(sessionId, { status: "error", error: errorMessage(error) });
    return;
  }
  if (isRemembered && (await isLetIn(sessionId))) await keepPassword(connection.id, await sealed);
}

/** How the session's attempt ends. */
function isLetIn(sessionId: string): Promise<boolean> {
  const { ssh } = window.zyravik;
  return new Promise((resolve) => {
    const settle = (id: string, outcome: boolean) => {
      if (id !== sessionId) return;
      for (const unsubscribe of subscriptions) unsubscribe();
      resolve(outcome);
    };
    const subscriptions = [
      ssh.onConnected((id) => settle(id, true)),
      ssh.onError((id) => settle(id, false)),
      ssh.onClosed((id) => settle(id, false)),
    ];
  });
}

async function keepPassword(connectionId: string, sealed: string): Promise<void> {
  if (!sealed) return;
  const { changeConnection } = useConnectionStore.getState();
  try {
    await changeConnection(connectionId, () => ({ password: sealed, authMethod: "password" }));
  } catch (error) {
    // The user is in; next time he is asked again.
    console.warn("[password]", error);
  }
}
