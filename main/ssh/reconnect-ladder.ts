import type { ErrorKind } from "../../bridge/error-kinds.ts";
import type { SshRetryInfo } from "../../bridge/records/sessions.ts";
import type { SessionLink } from "./session-table.ts";

const RECONNECT_DELAYS_MS = [1000, 2000, 4000, 8000, 15_000, 30_000, 30_000, 30_000];

/** After a refused login or an untrusted host key, another attempt would fail in the same way. */
const PERMANENT_KINDS: readonly (ErrorKind | undefined)[] = ["authentication", "permanent"];
/** For a failure without a kind: then a server or the library has said in words alone what is wrong. */
const PERMANENT_FAILURE_PATTERN = /authentication|password|publickey|keyboard|not verify host key/i;

interface RetryState {
  attempts: number;
  timer: NodeJS.Timeout;
}

export interface RetryRequest {
  errorText?: string;
  kind?: ErrorKind | undefined;
  /** Also for a session that does not reconnect by itself, because something was waiting on it. */
  isForced: boolean;
}

/** Starts lost sessions again, up to eight times with growing delays. */
export class ReconnectLadder {
  readonly #retries = new Map<string, RetryState>();
  readonly #reconnect: (link: SessionLink, isWanted: () => boolean) => void;

  /** `reconnect` puts a new link in the place of the lost one, unless it is no longer wanted by then. */
  constructor(reconnect: (link: SessionLink, isWanted: () => boolean) => void) {
    this.#reconnect = reconnect;
  }

  /** Nothing when the session is not tried again. */
  schedule(link: SessionLink, { errorText = "", kind, isForced }: RetryRequest): SshRetryInfo | undefined {
    const { sessionId, config } = link;
    // What was waiting waits on after a failed attempt.
    const isWanted = isForced || config.autoReconnect || this.#retries.has(sessionId);
    if (link.isDisconnecting || !isWanted) return undefined;
    if (kind ? PERMANENT_KINDS.includes(kind) : PERMANENT_FAILURE_PATTERN.test(errorText)) return undefined;

    const attempts = (this.#retries.get(sessionId)?.attempts ?? 0) + 1;
    const delay = RECONNECT_DELAYS_MS[attempts - 1];
    if (delay === undefined) {
      this.#retries.delete(sessionId);
      return undefined;
    }
    const timer = setTimeout(() => this.#reconnect(link, () => this.#retries.get(sessionId) === retry), delay);
    const retry: RetryState = { attempts, timer };
    this.#retries.set(sessionId, retry);
    return { attempts, delay };
  }

  /** The session is connected, ended, or started by hand: its next loss begins the ladder anew. */
  reset(sessionId: string): void {
    clearTimeout(this.#retries.get(sessionId)?.timer);
    this.#retries.delete(sessionId);
  }
}
