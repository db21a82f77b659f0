import { useConnectionStore } from "../../state/connection-store.ts";
import { errorMessage } from "../../state/error-message.ts";
import { logFailure } from "../../state/page-log.ts";
import type { PasswordRetryInfo } from "../../state/session-questions.ts";
import { showConnecting } from "../reconnect.ts";

/**
 * Tries the session again with another password. If the user wants that, it is saved with the connection once the login
 * has succeeded.
 *
 * The password is given in answer to the server's prompts. A server that also wants a one-time code refuses even the
 * right password when it comes alone. One without prompts gets the password alone.
 */
export async function retryWithPassword(
  { sessionId, connection }: PasswordRetryInfo,
  password: string,
  isRemembered: boolean,
): Promise<void> {
  const { ssh, system } = window.zyravik;
  showConnecting(sessionId);
  try {
    // Encrypted here, where it is certain that the password was typed. The core takes a text that looks encrypted for
    // an encrypted one.
    const sealed = await system.encryptPassword(password);
    const start = ssh.reconnect(sessionId, { ...connection, password: sealed, authMethod: "keyboard-interactive" });
    if (isRemembered) void keepPassword(connection.id, sealed, outcome(sessionId, start));
    await start;
  } catch (error) {
    useConnectionStore.getState().updateSession(sessionId, { status: "error", error: errorMessage(error) });
  }
}

interface Outcome {
  isAuthenticated: boolean;
  /** Whether the server has asked for more than the password. */
  hasAskedMore: boolean;
}

/**
 * Waits for the end of the attempt. It listens from before the start, because a busy page may receive both events
 * together.
 */
function outcome(sessionId: string, start: Promise<unknown>): Promise<Outcome> {
  const { ssh } = window.zyravik;
  let hasAskedMore = false;
  return new Promise((resolve) => {
    const settle = (id: string, isAuthenticated: boolean) => {
      if (id !== sessionId) return;
      for (const unsubscribe of subscriptions) unsubscribe();
      resolve({ isAuthenticated, hasAskedMore });
    };
    const subscriptions = [
      ssh.onLoginQuestion((id) => {
        if (id === sessionId) hasAskedMore = true;
      }),
      ssh.onConnected((id) => settle(id, true)),
      ssh.onError((id) => settle(id, false)),
      ssh.onClosed((id) => settle(id, false)),
    ];
    start.catch(() => settle(sessionId, false));
  });
}

async function keepPassword(connectionId: string, password: string, attempt: Promise<Outcome>): Promise<void> {
  try {
    const { isAuthenticated, hasAskedMore } = await attempt;
    if (!isAuthenticated) return;
    const authMethod = hasAskedMore ? "keyboard-interactive" : "password";
    const { changeConnection } = useConnectionStore.getState();
    await changeConnection(connectionId, () => ({ password, authMethod }));
  } catch (error) {
    // The session is connected all the same. The next login asks for the password again.
    logFailure("password", error);
  }
}
