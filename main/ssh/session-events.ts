import type { ErrorKind, Failure } from "../../bridge/error-kinds.ts";
import type { HostKeyInfo, LoginQuestion, SshCloseInfo, SshRetryInfo } from "../../bridge/records/sessions.ts";
import { debugLog, messageOf } from "../utils/logs.ts";

export interface SessionEventMap {
  data: [text: string];
  /** The shell is open. `isReconnected` is true after an automatic reconnect. */
  connected: [isReconnected: boolean];
  /** The terminal's shell has failed at once, or was refused, and the account has files all the same. */
  "files-only": [];
  /** The terminal has shown no prompt for long, and everything else waits for that. */
  "no-prompt": [];
  "host-key-verify": [info: HostKeyInfo];
  /** The connections of a listener on the server have begun to fail on this side, or succeed again. */
  "listener-state": [port: number, failure: Failure | undefined];
  "login-question": [question: LoginQuestion];
  /** The session lost its link and is about to connect again. */
  retrying: [info: SshRetryInfo];
  /** The link has ended, and with it everything that was running over it. The session may go on with another link. */
  lost: [];
  /** The session has failed for good. */
  error: [text: string, kind?: ErrorKind, jumpHost?: number];
  closed: [info: SshCloseInfo];
  /** Follows `error` and `closed`. Services then discard what they keep for the session. */
  ended: [];
}

type Listener<Name extends keyof SessionEventMap> = (sessionId: string, ...details: SessionEventMap[Name]) => void;

/** Reports the events of all sessions to the listeners, in the order in which those were registered. */
export class SessionEvents {
  readonly #listeners = new Map<string, Set<Listener<never>>>();

  on = <Name extends keyof SessionEventMap>(name: Name, listener: Listener<Name>): (() => void) => {
    const listeners = this.#listeners.get(name) ?? new Set();
    this.#listeners.set(name, listeners.add(listener as Listener<never>));
    return () => listeners.delete(listener as Listener<never>);
  };

  emit<Name extends keyof SessionEventMap>(sessionId: string, name: Name, ...details: SessionEventMap[Name]): void {
    for (const listener of this.#listeners.get(name) ?? []) {
      try {
        (listener as Listener<Name>)(sessionId, ...details);
      } catch (error) {
        debugLog("ssh", `A listener to "${name}" failed sessionId=${sessionId}: ${messageOf(error)}`);
      }
    }
  }
}
