import type { Duplex } from "node:stream";
import type { Client } from "ssh2";
import { errorOfKind } from "../../../bridge/error-kinds.ts";
import type { KnownHostEntry } from "../../../bridge/records/connections.ts";
import type { HostKeyInfo } from "../../../bridge/records/sessions.ts";
import type { SshWorkerConfig } from "../protocol.ts";
import { type Address, dial } from "./dialler.ts";
import { errorText } from "./error-text.ts";
import { logIn } from "./login.ts";
import type { LibraryError } from "./ssh2-internals.ts";

/** An SSH connection to a server, after the login. */
export interface Link {
  client: Client;
  /**
   * Resolves when the send buffer of the connection is nearly empty. Await it before sending much data, so that typed
   * keys do not have to wait behind it.
   */
  waitForDrain(): Promise<void>;
  /** Resolves when the connection has ended, with the reason if there is one. */
  closed: Promise<{ reason?: string }>;
  /** Closes the connections to the server and to all jump hosts. */
  end(): void;
}

export interface LinkOptions {
  /** Asks the user about a key that nobody has accepted yet. */
  confirmHostKey(key: HostKeyInfo): Promise<boolean>;
  signal: AbortSignal;
}

const DEFAULT_CONNECT_TIMEOUT_MS = 30_000;

/** Reaches the server through the proxy and the jump hosts, logging in at each of them in turn. */
export async function openLink(config: SshWorkerConfig, { confirmHostKey, signal }: LinkOptions): Promise<Link> {
  const trusted = [...(config.knownHosts ?? [])];
  let answer: Promise<void> | undefined;
  const ask = async (key: HostKeyInfo) => {
    if (!(await confirmHostKey(key))) {
      const address = `${key.host}:${key.port}`;
      throw errorOfKind("permanent", `Host key verification failed: could not verify host key of ${address}`);
    }
    trusted.push({ ...key, hash: key.hostHash, acceptedAt: Date.now() });
    answer = undefined;
  };

  for (;;) {
    try {
      return await openRoute(config, {
        trusted,
        confirmHostKey: (key) => {
          answer = ask(key);
          return answer;
        },
        signal,
      });
    } catch (error) {
      // Most servers close the connection if the login takes longer than two minutes. The user may need more time to
      // check a host key. The answer then counts for the next attempt.
      if (!answer || signal.aborted) throw error;
      await answer;
    }
  }
}

interface RouteOptions {
  trusted: KnownHostEntry[];
  /** Fails if the user does not accept the key. */
  confirmHostKey(key: HostKeyInfo): Promise<void>;
  signal: AbortSignal;
}

async function openRoute(config: SshWorkerConfig, { trusted, confirmHostKey, signal }: RouteOptions): Promise<Link> {
  const jumpHosts = config.proxyJump ?? [];
  const route = [...jumpHosts, config];
  const [first = config] = route;
  const limit = new PausableTimeout(config.connectTimeout || DEFAULT_CONNECT_TIMEOUT_MS);
  limit.reason = `connect ETIMEDOUT ${first.host}:${first.port}`;
  const attempt = AbortSignal.any([signal, limit.signal]);
  const opened: Client[] = [];
  const end = () => {
    for (const client of opened.toReversed()) client.end();
  };

  const askAboutHostKey = async (key: HostKeyInfo) => {
    limit.pause(); // The user may take any time to answer.
    await confirmHostKey(key);
    limit.resume();
  };

  try {
    const socket = await dial(first, config.proxy, attempt);
    let transport: Duplex = socket;
    limit.reason = "Timed out while waiting for handshake";
    for (const [index, hop] of route.entries()) {
      const isServer = hop === config;
      const login = { config, hop, transport, trusted, confirmHostKey: askAboutHostKey, isServer, signal: attempt };
      const client = await logIn(login, opened).catch((error) => {
        throw isServer ? error : failureAt(hop, error);
      });
      const next = route[index + 1];
      if (!next) return { client, waitForDrain: createDrainWaiter(socket), closed: closing(client, socket), end };
      transport = await openTunnel(client, next, attempt).catch((error) => {
        throw failureAt(next, error);
      });
    }
    throw new Error("There is no server to connect to");
  } catch (error) {
    end();
    throw limit.signal.aborted ? limit.signal.reason : error;
  } finally {
    limit.end();
  }
}

/** Names the host, because there may be several on the way. */
function failureAt({ host, port }: Address, error: unknown): Error {
  return new Error(`${errorText(error)} (${host}:${port})`, { cause: error });
}

const MAX_QUEUED_BYTES = 256 * 1024;

function createDrainWaiter(socket: Duplex): Link["waitForDrain"] {
  let drained: Promise<void> | undefined;
  return async () => {
    while (socket.writableLength > MAX_QUEUED_BYTES) {
      drained ??= new Promise((resolve) => {
        socket.once("drain", () => {
          drained = undefined;
          resolve();
        });
      });
      await drained;
    }
  };
}

/**
 * Resolves when the connection has ended. A server that no longer answers does not close it, so the socket is destroyed
 * after a timeout.
 */
function closing(client: Client, socket: Duplex): Link["closed"] {
  return new Promise((resolve) => {
    let reason: string | undefined;
    client.on("error", (error: LibraryError) => {
      reason ??= error.message;
      if (error.level === "client-timeout") socket.destroy();
    });
    client.once("close", () => resolve(reason ? { reason } : {}));
  });
}

function openTunnel(client: Client, { host, port }: Address, signal: AbortSignal): Promise<Duplex> {
  return new Promise((resolve, reject) => {
    signal.addEventListener("abort", () => reject(signal.reason), { once: true });
    client.forwardOut("127.0.0.1", 0, host, port, (error, channel) => {
      if (error) return reject(error);
      // When the other end has closed its direction, the whole tunnel is closed, as Node.js does for sockets.
      channel.once("end", () => channel.destroy());
      resolve(channel);
    });
  });
}

/** Runs while the server is awaited, and is paused while the user is asked. */
class PausableTimeout {
  reason = "";
  readonly #controller = new AbortController();
  #remainingMs: number;
  #startedAt = 0;
  #isOver = false;
  #timer: NodeJS.Timeout | undefined;

  constructor(ms: number) {
    this.#remainingMs = ms;
    this.resume();
  }

  get signal(): AbortSignal {
    return this.#controller.signal;
  }

  resume(): void {
    if (this.#isOver) return;
    this.#startedAt = performance.now();
    const end = () => this.#controller.abort(errorOfKind("timeout", this.reason));
    this.#timer = setTimeout(end, this.#remainingMs);
  }

  pause(): void {
    clearTimeout(this.#timer);
    this.#remainingMs -= performance.now() - this.#startedAt;
  }

  end(): void {
    this.pause();
    this.#isOver = true;
  }
}
