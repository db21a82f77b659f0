import type { ErrorKind } from "../../bridge/error-kinds.ts";
import type { HostKeyInfo, SshCloseInfo, SshRetryInfo } from "../../bridge/records/sessions.ts";
import { debugLog, messageOf } from "../utils/logs.ts";

/** What happens to a session, in the order in which it happens. */
export interface SessionEventMap {
  data: [text: string];
  /** The shell is there. `isReconnected` tells that the session came back by itself. */
  connected: [isReconnected: boolean];
  "host-key-verify": [info: HostKeyInfo];
  /** The session lost its link and is about to connect again. */
  retrying: [info: SshRetryInfo];
  /** The link is gone, and with it all that ran over it, whether the session goes on or not. */
  lost: [];
  /** The session has failed for good. */
  error: [text: string, kind?: ErrorKind];
  closed: [info: SshCloseInfo];
  /** After `error` and after `closed`: whoever keeps something for the session lets it go. */
  ended: [];
}

type Listener<Name extends keyof SessionEventMap> = (sessionId: string, ...details: SessionEventMap[Name]) => void;

/** Any number of listeners hear of every session, in the order in which they began to listen. */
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
