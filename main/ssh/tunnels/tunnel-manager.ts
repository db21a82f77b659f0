import { createServer, type Server, type Socket } from "node:net";
import { coreFailure, errorFrom, type Failure, kindOf, sentenceOf } from "../../../bridge/error-kinds.ts";
import type { ListedTunnel, TunnelConfig } from "../../../bridge/records/connections.ts";
import { debugLog, messageOf } from "../../utils/logs.ts";
import { KeyedQueues } from "../../utils/serial-queue.ts";
import { sessionUnavailableError } from "../lost-session.ts";
import { type SSHConnectionManager, sshManager } from "../manager.ts";
import { serverKeyOf } from "../server-key.ts";
import { handleSocks5Connection } from "./socks5.ts";

/** Local listeners only accept programs on this computer. */
const LISTENING_HOST = "127.0.0.1";
const SOCKET_BUFFER_BYTES = 256 * 1024;
const FIRST_RETRY_MS = 5000;
const MAX_RETRY_MS = 60_000;

interface ActiveTunnel {
  config: TunnelConfig;
  /** A waiting forward starts as soon as its port is free. */
  status: "stopped" | "active" | "error" | "waiting";
  /** Why it has not started, or why its connections fail. */
  problem?: Failure | undefined;
  retryTimer?: NodeJS.Timeout;
  server?: Server;
  sockets: Set<Socket>;
  remoteBinding?: { host: string; port: number };
  /** Equal for forwards of the same port to the same place over the same server. Set by each start. */
  route?: string;
}

export interface TunnelStartFailure {
  id: string;
  name: string;
  error: unknown;
}

type StatusListener = (sessionId: string, tunnelId: string, active: boolean) => void;
type TunnelSessions = Pick<
  SSHConnectionManager,
  "forwardOut" | "listenForward" | "unlistenForward" | "isConnected" | "getConnectionConfig"
>;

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
      // Without a connection it starts with the next one.
      if (config.autoStart && this.#sessions.isConnected(sessionId)) await this.#start(sessionId, config.id);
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
        await this.#startWhenFree(sessionId, config.id);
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
    return this.#enqueue(sessionId, tunnelId, () => this.#stopForUser(sessionId, tunnelId));
  }

  remove(sessionId: string, tunnelId: string): Promise<void> {
    return this.#enqueue(sessionId, tunnelId, async () => {
      await this.#stopForUser(sessionId, tunnelId);
      const rules = this.#tunnels.get(sessionId);
      rules?.delete(tunnelId);
      if (rules?.size === 0) this.#tunnels.delete(sessionId);
      this.#removedIds.set(sessionId, (this.#removedIds.get(sessionId) ?? new Set()).add(tunnelId));
    });
  }

  list(sessionId: string): ListedTunnel[] {
    const rules = this.#tunnels.get(sessionId)?.values() ?? [];
    return [...rules].map(({ config, status, problem }) => ({
      ...config,
      active: status === "active",
      ...(status === "waiting" && { isWaiting: true }),
      ...(problem && { problem }),
    }));
  }

  /** Notes that the connections of a listener on the server fail on this side, or that they succeed again. */
  noteListenerState(sessionId: string, port: number, failure: Failure | undefined): void {
    for (const tunnel of this.#tunnels.get(sessionId)?.values() ?? []) {
      if (tunnel.remoteBinding?.port !== port) continue;
      const { localHost, localPort } = tunnel.config;
      const target = `${localHost || LISTENING_HOST}:${localPort}`;
      const problem = failure && coreFailure("本机无法连接到 {}: {}", { values: [target, errorFrom(failure)] });
      this.#setProblem(sessionId, tunnel, problem);
    }
  }

  /**
   * Stops all rules of a session whose link has ended or is about to. The listeners on the server end with the link.
   */
  async stopAll(sessionId: string): Promise<void> {
    const tunnelIds = [...(this.#tunnels.get(sessionId)?.keys() ?? [])];
    await Promise.allSettled(
      tunnelIds.map((id) =>
        this.#enqueue(sessionId, id, async () => {
          const route = this.#heldRoute(sessionId, id);
          await this.#stopTunnel(sessionId, id, { releaseRemote: false });
          this.#startNext(route);
        }),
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

  /**
   * Starts a forward by itself. If another session already holds the very same forward, it waits until that one ends. If
   * the server has the port still open, it tries again and again: after a lost link, the server may keep the old session
   * for hours.
   */
  #startWhenFree(sessionId: string, tunnelId: string, retryMs = FIRST_RETRY_MS): Promise<void> {
    return this.#enqueue(sessionId, tunnelId, async () => {
      const tunnel = this.#tunnels.get(sessionId)?.get(tunnelId);
      if (!tunnel || tunnel.status === "active") return;
      try {
        await this.#start(sessionId, tunnelId);
      } catch (error) {
        const isRemote = tunnel.config.type === "remote";
        const holder = this.#holderOf(tunnel.route);
        if (!this.#sessions.isConnected(sessionId) || !(isRemote || holder)) throw error;
        const failure = holder
          ? coreFailure("{}，它结束后将接替", { values: [portTakenBy(holder, sessionId)] })
          : coreFailure("{}，将继续尝试", { values: [error], cause: error });
        this.#setStatus(sessionId, tunnel, "waiting", failure);
        if (isRemote) this.#startLater(sessionId, tunnel, retryMs);
        if (!holder) throw failure;
      }
    });
  }

  #startLater(sessionId: string, tunnel: ActiveTunnel, delayMs: number): void {
    clearTimeout(tunnel.retryTimer);
    const nextDelayMs = Math.min(MAX_RETRY_MS, Math.max(FIRST_RETRY_MS, delayMs * 2));
    tunnel.retryTimer = setTimeout(() => {
      if (tunnel.status !== "waiting") return;
      if (this.#holderOf(tunnel.route)) return this.#startLater(sessionId, tunnel, nextDelayMs);
      this.#startWhenFree(sessionId, tunnel.config.id, nextDelayMs).catch((error) => {
        debugLog("tunnel", `retry of ${tunnel.config.id} failed: ${messageOf(error)}`);
      });
    }, delayMs).unref();
  }

  /** The route of a forward that listens. */
  #heldRoute(sessionId: string, tunnelId: string): string | undefined {
    const tunnel = this.#tunnels.get(sessionId)?.get(tunnelId);
    return tunnel && isListening(tunnel) ? tunnel.route : undefined;
  }

  #holderOf(route: string | undefined): [sessionId: string, tunnel: ActiveTunnel] | undefined {
    return this.#all().find(([, tunnel]) => isListening(tunnel) && tunnel.route === route);
  }

  /** The forwards that wait for another one with this route to end, with their sessions. */
  #waitingFor(route: string | undefined): [sessionId: string, tunnel: ActiveTunnel][] {
    return this.#all().filter(([, tunnel]) => tunnel.status === "waiting" && tunnel.route === route);
  }

  #startNext(route: string | undefined): void {
    const [next] = this.#waitingFor(route);
    if (next) this.#startLater(...next, 0);
  }

  #routeOf(sessionId: string, { type, localHost, localPort, remoteHost, remotePort }: TunnelConfig): string {
    const server = serverKeyOf(this.#sessions.getConnectionConfig(sessionId)) ?? sessionId;
    const target = type !== "dynamic" && [remoteHost, remotePort, type === "remote" && localHost];
    return JSON.stringify([server, type, localPort, target]);
  }

  #all(): [sessionId: string, tunnel: ActiveTunnel][] {
    return [...this.#tunnels].flatMap(([sessionId, rules]) =>
      [...rules.values()].map((tunnel): [string, ActiveTunnel] => [sessionId, tunnel]),
    );
  }

  async #start(sessionId: string, tunnelId: string): Promise<void> {
    const tunnel = this.#tunnels.get(sessionId)?.get(tunnelId);
    if (!tunnel) throw coreFailure("隧道不存在");
    if (tunnel.status === "active") return;
    const { config } = tunnel;
    clearTimeout(tunnel.retryTimer);
    tunnel.route = this.#routeOf(sessionId, config);
    try {
      if (!this.#sessions.isConnected(sessionId)) throw sessionUnavailableError("SSH lost", "尚未连接到服务器");
      if (config.type === "remote") {
        const host = config.remoteHost || LISTENING_HOST;
        const target = config.localHost || LISTENING_HOST;
        // Set before the answer, so that the same forward of a session that connects at the same time finds this one.
        tunnel.remoteBinding = { host, port: config.remotePort };
        const port = await this.#sessions.listenForward(sessionId, host, config.remotePort, target, config.localPort);
        tunnel.remoteBinding = { host, port };
      } else {
        const holder = this.#all().find(([, other]) => other.server && other.config.localPort === config.localPort);
        if (holder) throw portTakenBy(holder, sessionId);
        tunnel.server = this.#createServer(sessionId, tunnel);
        await listen(tunnel.server, config.localPort);
      }
      this.#setStatus(sessionId, tunnel, "active");
    } catch (error) {
      tunnel.remoteBinding = undefined;
      const route = this.#heldRoute(sessionId, tunnelId);
      await closeLocalResources(tunnel);
      this.#startNext(route);
      this.#setStatus(sessionId, tunnel, "error", error as Error);
      throw error;
    }
  }

  /** The user wants the port to be free, so no other session may take it. */
  async #stopForUser(sessionId: string, tunnelId: string): Promise<void> {
    const route = this.#heldRoute(sessionId, tunnelId);
    await this.#stopTunnel(sessionId, tunnelId);
    for (const [otherId, tunnel] of this.#waitingFor(route)) this.#setStatus(otherId, tunnel, "stopped");
  }

  async #stopTunnel(sessionId: string, tunnelId: string, { releaseRemote = true } = {}): Promise<void> {
    const tunnel = this.#tunnels.get(sessionId)?.get(tunnelId);
    if (!tunnel) return;
    clearTimeout(tunnel.retryTimer);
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

  #setStatus(sessionId: string, tunnel: ActiveTunnel, status: ActiveTunnel["status"], problem?: Error): void {
    tunnel.status = status;
    tunnel.problem = problem && failureFrom(problem);
    for (const listener of this.#statusListeners) listener(sessionId, tunnel.config.id, status === "active");
  }

  /** Notes why the connections of a running forward fail. Only a change is reported, since each of many may fail. */
  #setProblem(sessionId: string, tunnel: ActiveTunnel, problem: Error | undefined): void {
    if (tunnel.status === "active" && tunnel.problem?.error !== problem?.message) {
      this.#setStatus(sessionId, tunnel, "active", problem);
    }
  }

  #createServer(sessionId: string, tunnel: ActiveTunnel): Server {
    const { config, sockets } = tunnel;
    const accept = config.type === "dynamic" ? this.#acceptSocks5 : this.#acceptForward;
    const options = { allowHalfOpen: true, noDelay: true, highWaterMark: SOCKET_BUFFER_BYTES };
    return createServer(options, (socket) => {
      sockets.add(socket);
      socket.on("close", () => sockets.delete(socket));
      socket.on("error", () => {}); // A client may disconnect at any moment; "close" follows.
      accept(sessionId, tunnel, socket);
    });
  }

  #acceptForward = (sessionId: string, tunnel: ActiveTunnel, socket: Socket): void => {
    const { localPort, remotePort, remoteHost } = tunnel.config;
    const host = remoteHost || "localhost";
    this.#sessions.forwardOut(sessionId, host, remotePort, socket).then(
      () => this.#setProblem(sessionId, tunnel, undefined),
      (error) => {
        debugLog("tunnel", `L-${localPort} forwardOut failed: ${messageOf(error)}`);
        socket.destroy();
        const values = [`${host}:${remotePort}`, error];
        const isServerFailure = kindOf(error) === "unreachable" || kindOf(error) === "timeout";
        if (isServerFailure) this.#setProblem(sessionId, tunnel, coreFailure("服务器无法连接到 {}: {}", { values }));
      },
    );
  };

  #acceptSocks5 = (sessionId: string, _: ActiveTunnel, socket: Socket): void => {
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

const failureFrom = (error: Error): Failure => {
  const sentence = sentenceOf(error);
  return { error: error.message, ...(sentence && { sentence }) };
};

const newTunnel = (config: TunnelConfig): ActiveTunnel => ({
  config: { ...config },
  status: "stopped",
  sockets: new Set(),
});

const isListening = ({ server, remoteBinding }: ActiveTunnel): boolean => Boolean(server || remoteBinding);

function portTakenBy([holderId, { config }]: [sessionId: string, tunnel: ActiveTunnel], sessionId: string): Error {
  const values = [config.type === "remote" ? config.remotePort : config.localPort, config.name];
  return holderId === sessionId
    ? coreFailure("端口 {} 正由隧道“{}”使用", { values })
    : coreFailure("端口 {} 正由另一个会话的隧道“{}”使用", { values });
}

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
