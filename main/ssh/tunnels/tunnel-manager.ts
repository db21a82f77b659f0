import { createServer, type Server, type Socket } from "node:net";
import { coreFailure } from "../../../bridge/error-kinds.ts";
import type { TunnelConfig } from "../../../bridge/records/connections.ts";
import { debugLog, messageOf } from "../../utils/logs.ts";
import { KeyedQueues } from "../../utils/serial-queue.ts";
import { type SSHConnectionManager, sshManager } from "../manager.ts";
import { handleSocks5Connection } from "./socks5.ts";

/** Local listeners only accept programs on this computer. */
const LISTENING_HOST = "127.0.0.1";
const SOCKET_BUFFER_BYTES = 256 * 1024;

interface ActiveTunnel {
  config: TunnelConfig;
  status: "stopped" | "active" | "error";
  server?: Server;
  sockets: Set<Socket>;
  remoteBinding?: { host: string; port: number };
}

export interface TunnelStartFailure {
  id: string;
  name: string;
  error: unknown;
}

type StatusListener = (sessionId: string, tunnelId: string, active: boolean) => void;
type TunnelSessions = Pick<SSHConnectionManager, "forwardOut" | "listenForward" | "unlistenForward" | "isConnected">;

/** The port forwards of all sessions. A rule outlasts the link of its session, so that it can be started again. */
export class TunnelManager {
  readonly #sessions: TunnelSessions;
  readonly #tunnels = new Map<string, Map<string, ActiveTunnel>>();
  /**
   * The ids of removed rules, by session. The connection's record may still contain them, and its rules are applied
   * with every new link.
   */
  readonly #removedIds = new Map<string, Set<string>>();
  /** Starts and stops of a rule run one after another. */
  readonly #queues = new KeyedQueues();
  readonly #statusListeners = new Set<StatusListener>();

  constructor(sessions: TunnelSessions) {
    this.#sessions = sessions;
  }

  /** Subscribes to every start, failed start and stop. */
  onStatus(listener: StatusListener): () => void {
    this.#statusListeners.add(listener);
    return () => this.#statusListeners.delete(listener);
  }

  /** Adds a rule, or replaces the one with the same id. */
  create(sessionId: string, config: TunnelConfig): Promise<void> {
    return this.#enqueue(sessionId, config.id, async () => {
      await this.#stopTunnel(sessionId, config.id);
      this.#removedIds.get(sessionId)?.delete(config.id);
      this.#rulesOf(sessionId).set(config.id, newTunnel(config));
      if (config.autoStart) await this.#start(sessionId, config.id);
    });
  }

  /**
   * Adds the connection's rules, except those that were removed from the session. Then starts all rules of the session
   * that start automatically.
   */
  async startConfigured(sessionId: string, configs: TunnelConfig[]): Promise<TunnelStartFailure[]> {
    for (const config of configs) await this.#enqueue(sessionId, config.id, () => this.#takeOver(sessionId, config));

    const failures: TunnelStartFailure[] = [];
    for (const { config } of [...this.#rulesOf(sessionId).values()]) {
      if (!config.autoStart) continue;
      // The link was lost in the meantime. A forward that is started now would not be stopped with it.
      if (!this.#sessions.isConnected(sessionId)) break;
      try {
        await this.start(sessionId, config.id);
      } catch (error) {
        failures.push({ id: config.id, name: config.name, error });
      }
    }
    return failures;
  }

  start(sessionId: string, tunnelId: string): Promise<void> {
    return this.#enqueue(sessionId, tunnelId, () => this.#start(sessionId, tunnelId));
  }

  stop(sessionId: string, tunnelId: string): Promise<void> {
    return this.#enqueue(sessionId, tunnelId, () => this.#stopTunnel(sessionId, tunnelId));
  }

  remove(sessionId: string, tunnelId: string): Promise<void> {
    return this.#enqueue(sessionId, tunnelId, async () => {
      await this.#stopTunnel(sessionId, tunnelId);
      const rules = this.#tunnels.get(sessionId);
      rules?.delete(tunnelId);
      if (rules?.size === 0) this.#tunnels.delete(sessionId);
      this.#removedIds.set(sessionId, (this.#removedIds.get(sessionId) ?? new Set()).add(tunnelId));
    });
  }

  list(sessionId: string): TunnelConfig[] {
    const rules = this.#tunnels.get(sessionId)?.values() ?? [];
    return [...rules].map(({ config, status }) => ({ ...config, active: status === "active" }));
  }

  /**
   * Stops all rules of a session whose link has ended or is about to. The listeners on the server end with the link.
   */
  async stopAll(sessionId: string): Promise<void> {
    const tunnelIds = [...(this.#tunnels.get(sessionId)?.keys() ?? [])];
    await Promise.allSettled(
      tunnelIds.map((id) =>
        this.#enqueue(sessionId, id, () => this.#stopTunnel(sessionId, id, { releaseRemote: false })),
      ),
    );
  }

  /** Call this when the session's tab has been closed. */
  async forgetSession(sessionId: string): Promise<void> {
    await this.stopAll(sessionId);
    this.#tunnels.delete(sessionId);
    this.#removedIds.delete(sessionId);
  }

  #enqueue<Result>(sessionId: string, tunnelId: string, task: () => Promise<Result>): Promise<Result> {
    return this.#queues.run(`${sessionId}\n${tunnelId}`, task);
  }

  #rulesOf(sessionId: string): Map<string, ActiveTunnel> {
    const rules = this.#tunnels.get(sessionId) ?? new Map<string, ActiveTunnel>();
    this.#tunnels.set(sessionId, rules);
    return rules;
  }

  async #takeOver(sessionId: string, config: TunnelConfig): Promise<void> {
    if (this.#removedIds.get(sessionId)?.has(config.id)) return;
    const tunnel = this.#tunnels.get(sessionId)?.get(config.id);
    if (!tunnel) {
      this.#rulesOf(sessionId).set(config.id, newTunnel(config));
      return;
    }
    const places = ["type", "localPort", "remotePort", "localHost", "remoteHost"] as const;
    const isChanged = places.some((key) => tunnel.config[key] !== config[key]);
    if (isChanged && tunnel.status === "active") await this.#stopTunnel(sessionId, config.id);
    tunnel.config = { ...config };
  }

  async #start(sessionId: string, tunnelId: string): Promise<void> {
    const tunnel = this.#tunnels.get(sessionId)?.get(tunnelId);
    if (!tunnel) throw coreFailure("隧道不存在");
    if (tunnel.status === "active") return;
    const { config } = tunnel;
    try {
      if (config.type === "remote") {
        const host = config.remoteHost || LISTENING_HOST;
        const target = config.localHost || LISTENING_HOST;
        const port = await this.#sessions.listenForward(sessionId, host, config.remotePort, target, config.localPort);
        tunnel.remoteBinding = { host, port };
      } else {
        tunnel.server = this.#createServer(sessionId, tunnel);
        await listen(tunnel.server, config.localPort);
      }
      this.#setStatus(sessionId, tunnel, "active");
    } catch (error) {
      await closeLocalResources(tunnel);
      this.#setStatus(sessionId, tunnel, "error");
      throw coreFailure("启动隧道失败: {}", { values: [error], cause: error });
    }
  }

  async #stopTunnel(sessionId: string, tunnelId: string, { releaseRemote = true } = {}): Promise<void> {
    const tunnel = this.#tunnels.get(sessionId)?.get(tunnelId);
    if (!tunnel) return;
    const binding = tunnel.remoteBinding;
    tunnel.remoteBinding = undefined;
    if (binding && releaseRemote) {
      const { host, port } = binding;
      await this.#sessions.unlistenForward(sessionId, host, port).catch((error) => {
        debugLog("tunnel", `unlisten ${host}:${port} failed: ${messageOf(error)}`);
      });
    }
    await closeLocalResources(tunnel);
    this.#setStatus(sessionId, tunnel, "stopped");
  }

  #setStatus(sessionId: string, tunnel: ActiveTunnel, status: ActiveTunnel["status"]): void {
    tunnel.status = status;
    for (const listener of this.#statusListeners) listener(sessionId, tunnel.config.id, status === "active");
  }

  #createServer(sessionId: string, { config, sockets }: ActiveTunnel): Server {
    const accept = config.type === "dynamic" ? this.#acceptSocks5 : this.#acceptForward;
    const options = { allowHalfOpen: true, noDelay: true, highWaterMark: SOCKET_BUFFER_BYTES };
    return createServer(options, (socket) => {
      sockets.add(socket);
      socket.on("close", () => sockets.delete(socket));
      socket.on("error", () => {}); // A client may disconnect at any moment; "close" follows.
      accept(sessionId, config, socket);
    });
  }

  #acceptForward = (sessionId: string, config: TunnelConfig, socket: Socket): void => {
    const host = config.remoteHost || "localhost";
    this.#sessions.forwardOut(sessionId, host, config.remotePort, socket).catch((error) => {
      debugLog("tunnel", `L-${config.localPort} forwardOut failed: ${messageOf(error)}`);
      socket.destroy();
    });
  };

  #acceptSocks5 = (sessionId: string, _: TunnelConfig, socket: Socket): void => {
    handleSocks5Connection(socket, async (host, port, initial, onOpen) => {
      try {
        await this.#sessions.forwardOut(sessionId, host, port, socket, { initial, onOpen });
      } catch (error) {
        debugLog("tunnel", `SOCKS5 forwardOut to ${host}:${port} failed: ${messageOf(error)}`);
        throw error;
      }
    });
  };
}

export const tunnelManager = new TunnelManager(sshManager);

const newTunnel = (config: TunnelConfig): ActiveTunnel => ({
  config: { ...config },
  status: "stopped",
  sockets: new Set(),
});

function listen(server: Server, port: number): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  server.on("error", (error) => {
    debugLog("tunnel", `server error: ${messageOf(error)}`);
    reject(error); // Does nothing if the server was already listening.
  });
  server.listen(port, LISTENING_HOST, resolve);
  return promise;
}

async function closeLocalResources(tunnel: ActiveTunnel): Promise<void> {
  const { server, sockets } = tunnel;
  tunnel.server = undefined;
  for (const socket of sockets) socket.destroy();
  if (server?.listening) await new Promise((resolve) => server.close(resolve));
}
