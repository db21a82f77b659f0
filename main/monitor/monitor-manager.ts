import type { MonitorData } from "../../bridge/records/monitoring.ts";
import { serverKeyOf } from "../ssh/server-key.ts";
import { Collector } from "./collector.ts";
import { CollectorHealth } from "./collector-health.ts";
import { createDefaultRecord } from "./default-record.ts";
import type { MonitorServices } from "./services.ts";

const MAX_CACHED_SESSIONS = 20;

type Subscriber = (data: MonitorData) => void;

/** A monitored server. One collector serves all subscribers, over the SSH connection of one session: the source. */
interface Target {
  readonly key: string | null;
  /** By session id. The source session remains the source even after its own subscriber has left. */
  readonly subscribers: Map<string, Subscriber>;
  source?: { sessionId: string; collector: Collector };
}

/** Runs one collector per server, which all sessions with that server share. */
export class MonitorManager {
  readonly #services: MonitorServices;
  readonly #targets = new Set<Target>();
  readonly #lastFullData = new Map<string, MonitorData>();
  readonly #health = new Map<string, CollectorHealth>();
  readonly #pingActiveSessions = new Set<string>();

  constructor(services: MonitorServices) {
    this.#services = services;
  }

  /** Subscribes the session. If a collector is already running, `onData` receives the latest record immediately. */
  start(sessionId: string, onData: Subscriber): void {
    const key = serverKeyOf(this.#services.ssh.getConnectionConfig(sessionId));
    const running = this.#targetOf(sessionId) ?? this.#connectedTarget(key);
    if (!running?.source) {
      this.#buildCollector({ key, subscribers: new Map([[sessionId, onData]]) }, sessionId);
      return;
    }
    running.subscribers.set(sessionId, onData);
    running.source.collector.latency.pingAtNextTick();
    const cached = this.#lastFullData.get(running.source.sessionId);
    if (cached) onData(cached);
  }

  /**
   * Stops the collector when its last subscriber leaves. The cached record is kept as the next collector's initial
   * data.
   */
  stop(sessionId: string): void {
    const target = this.#targetOf(sessionId);
    target?.subscribers.delete(sessionId);
    if (target?.subscribers.size === 0) this.#stopCollector(target);
  }

  /**
   * Called when the session's connection is lost. If it was the source, another session with that server takes over.
   */
  invalidateSession(sessionId: string): void {
    this.stop(sessionId);
    this.#health.delete(sessionId);
    this.#pingActiveSessions.delete(sessionId);
    const target = this.#targetOf(sessionId);
    if (target) this.#replaceCollector(target);
  }

  /** The host is pinged only while a window views a session with it. */
  setPingActive(sessionId: string, isActive: boolean): void {
    if (!isActive) {
      this.#pingActiveSessions.delete(sessionId);
      return;
    }
    this.#pingActiveSessions.add(sessionId);
    this.#targetOf(sessionId)?.source?.collector.latency.pingAtNextTick();
  }

  stopAll(): void {
    for (const target of this.#targets) this.#stopCollector(target);
    for (const state of [this.#lastFullData, this.#health, this.#pingActiveSessions]) state.clear();
  }

  #targetOf(sessionId: string): Target | undefined {
    return [...this.#targets].find(
      ({ subscribers, source }) => subscribers.has(sessionId) || source?.sessionId === sessionId,
    );
  }

  #connectedTarget(wantedKey: string | null): Target | undefined {
    if (wantedKey === null) return undefined;
    const { isConnected } = this.#services.ssh;
    return [...this.#targets].find(({ key, source }) => key === wantedKey && source && isConnected(source.sessionId));
  }

  #buildCollector(target: Target, sessionId: string): void {
    const health = this.#health.get(sessionId) ?? new CollectorHealth();
    this.#health.set(sessionId, health);
    const collector = new Collector({
      sessionId,
      services: this.#services,
      health,
      record: this.#lastFullData.get(sessionId) ?? createDefaultRecord(),
      isViewed: () => [...target.subscribers.keys()].some((id) => this.#pingActiveSessions.has(id)),
      onRecord: (record) => {
        this.#cache(sessionId, record);
        this.#emitSharedData(target, record);
      },
      onStale: () => this.#replaceCollector(target),
      onNeverConnected: () => this.#replaceCollector(target),
    });
    target.source = { sessionId, collector };
    this.#targets.add(target);
  }

  #stopCollector(target: Target): void {
    this.#targets.delete(target);
    target.source?.collector.stop();
  }

  /**
   * Starts a new collector on the source session if that is still connected and subscribed, or else on the first
   * session that is, if any.
   */
  #replaceCollector(target: Target): void {
    this.#stopCollector(target);
    const candidates = [...target.subscribers.keys()].filter(this.#services.ssh.isConnected);
    const sessionId = candidates.find((candidate) => candidate === target.source?.sessionId) ?? candidates[0];
    if (sessionId) this.#buildCollector(target, sessionId);
  }

  #emitSharedData({ subscribers }: Target, record: MonitorData): void {
    for (const [sessionId, onData] of subscribers) {
      this.#cache(sessionId, record);
      onData(record);
    }
  }

  #cache(sessionId: string, record: MonitorData): void {
    this.#lastFullData.set(sessionId, record);
    const [oldest] = this.#lastFullData.keys();
    if (oldest && this.#lastFullData.size > MAX_CACHED_SESSIONS) this.#lastFullData.delete(oldest);
  }
}
