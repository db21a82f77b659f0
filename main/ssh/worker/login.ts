import type { Duplex } from "node:stream";
import type { Client } from "ssh2";
import { errorOfKind } from "../../../bridge/error-kinds.ts";
import type { KnownHostEntry } from "../../../bridge/records/connections.ts";
import type { HostKeyInfo } from "../../../bridge/records/sessions.ts";
import type { SshWorkerConfig } from "../protocol.ts";
import { chooseAlgorithms } from "./algorithms.ts";
import { type Account, agentPath, authentication } from "./authentication.ts";
import type { Address } from "./dialler.ts";
import { describeHostKey } from "./host-key.ts";
import { probeAfterSleep, resetKeepaliveOnTraffic } from "./keepalive.ts";
import { type LibraryError, ssh2 } from "./ssh2-internals.ts";

const DEFAULT_KEEPALIVE_INTERVAL_S = 30;
/** A server that disconnects after a wrong password gives its reason only in words. */
const LOGIN_REFUSAL = /Authentication failed|password.*incorrect/i;
/** The reason that a server gives may be as long as a packet, so it is cut. */
const MAX_REASON_LENGTH = 500;

export interface Login {
  config: SshWorkerConfig;
  hop: Account & Address;
  transport: Duplex;
  trusted: KnownHostEntry[];
  /** Fails if the key is not trusted. */
  checkHostKey(key: HostKeyInfo): Promise<void>;
  isServer: boolean;
  signal: AbortSignal;
}

/**
 * Logs in to one server of the route. The client is added to `opened` at once, so that the caller can close it at any
 * time.
 */
export function logIn(login: Login, opened: Client[]): Promise<Client> {
  const { config, hop, transport, isServer, signal } = login;
  const client = new ssh2.Client();
  opened.push(client);
  return new Promise((resolve, reject) => {
    signal.throwIfAborted();
    const interval = config.keepAliveInterval ?? DEFAULT_KEEPALIVE_INTERVAL_S;
    const abort = () => {
      reject(signal.reason);
      transport.destroy();
    };
    signal.addEventListener("abort", abort, { once: true });
    client.once("ready", () => {
      signal.removeEventListener("abort", abort);
      if (isServer) resetKeepaliveOnTraffic(client, transport, (interval * 1000) / 2);
      if (isServer && interval > 0) probeAfterSleep(client, transport);
      resolve(client);
    });

    watchForFailure(client, login, reject);
    const agent = isServer && config.agentForward ? agentPath() : undefined;
    client.connect({
      sock: transport,
      username: hop.username,
      authHandler: authentication(hop),
      ...(agent ? { agent } : {}),
      algorithms: algorithmsFor(login),
      hostVerifier: (key: Buffer, verify: (isValid: boolean) => void) => {
        const accept = () => verify(true);
        login.checkHostKey(describeHostKey(hop.host, hop.port, key)).then(accept, reject);
      },
      readyTimeout: 0, // The library's timeout would include the time that the user needs to check the host key.
      // The requests to the server pass through the jump hosts, which therefore need none of their own.
      keepaliveInterval: isServer ? interval * 1000 : 0,
      ident: "Zyravik",
    });
  });
}

const algorithmsFor = ({ config, hop, trusted }: Login) =>
  chooseAlgorithms({
    algorithms: config.algorithms,
    compression: config.compression,
    knownKeys: trusted.filter(({ host, port }) => host === hop.host && port === hop.port),
  });

function watchForFailure(client: Client, { hop, isServer }: Login, fail: (error: Error) => void): void {
  let authWarning = hop.useAgent && !agentPath() ? "no SSH agent is running" : undefined;

  // Needed for as long as the connection exists: an unhandled error would end the worker.
  client.on("error", (error: LibraryError) => {
    // If a key or the agent fails, the library goes on with the next authentication method.
    const isFinal = error.level !== "agent" && !/^Error (while )?signing/.test(error.message);
    if (!isFinal) {
      authWarning = error.message;
      return;
    }
    // Some servers disconnect after the last wrong password that they allow, instead of refusing it.
    const reason = error.message
      .slice(0, MAX_REASON_LENGTH)
      .replace(/^Too many authentication failures/, "Authentication failed: $&");
    const isRefused = error.level === "client-authentication" || LOGIN_REFUSAL.test(reason);
    const kind = isRefused ? (isServer ? "authentication" : "permanent") : undefined;
    fail(errorOfKind(kind, authWarning ? `${reason}: ${authWarning}` : reason, { cause: error }));
  });
  client.on("close", () => fail(new Error("Connection lost before handshake and login were complete")));
  client.on("change password", (prompt) => {
    fail(errorOfKind("permanent", `The server demands a new password: ${prompt}`.slice(0, MAX_REASON_LENGTH)));
  });
}
