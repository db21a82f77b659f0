import type { MonitorData } from "../../bridge/records/monitoring.ts";
import { serverKeyOf } from "../ssh/server-key.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { Collector } from "./collector.ts";
import { CollectorHealth } from "./collector-health.ts";
import { createDefaultRecord } from "./default-record.ts";
import type { MonitorServices } from "./services.ts";

const MAX_CACHED_SESSIONS = 20;
/** Containers of one machine have the same boot id, but names of their own. */
const MACHINE_COMMAND = "cat /proc/sys/kernel/random/boot_id /proc/sys/kernel/hostname 2>/dev/null || true";
const MACHINE_TIMEOUT_MS = 10_000;

type Subscriber = (data: MonitorData) => void;

/** A monitored server. One collector serves all subscribers, over the SSH connection of one session: the source. */
interface Target {
  readonly key: string | null;
  /** By session id. The source session remains the source even after its own subscriber has left. */
  readonly subscribers: Map<string, Subscriber>;
  source?: { sessionId: string; collector: Collector };
}

/**
 * Runs one collector per server, which all sessions with that server share. One host name may lead to several machines,
 * so a session shares a collector only after both have told that they are on the same one.
 */
export class MonitorManager {
  readonly #services: MonitorServices;
  readonly #targets = new Set<Target>();
  readonly #lastFullData = new Map<string, MonitorData>();
  readonly #health = new Map<string, CollectorHealth>();
  readonly #pingActiveSessions = new Set<string>();
  /** By session, from when it might first share a collector. Undefined if the server did not tell. */
  readonly #machines = new Map<string, Promise<string | undefined>>();
  /** Sessions for which it is not yet known whether they can share a collector. */
  readonly #undecided = new Map<string, Subscriber>();

  constructor(services: MonitorServices) {
    this.#services = services;
  }

  /** Subscribes the session. If its collector is already running, the latest record and its problems are told at once. */
  start(sessionId: string, onData: Subscriber): void {
    this.#undecided.delete(sessionId);
    const key = serverKeyOf(this.#services.ssh.getConnectionConfig(sessionId));
    const subscribe = (running: Target | undefined) => {
      if (running) this.#join(running, sessionId, onData);
      else this.#buildCollector({ key, subscribers: new Map([[sessionId, onData]]) }, sessionId);
    };
    const own = this.#targetOf(sessionId);
    if (own || this.#connectedTargets(key).length === 0) {
      subscribe(own);
      return;
    }
    this.#undecided.set(sessionId, onData);
    this.#findShared(sessionId, key)
      .then((shared) => {
        if (this.#undecided.get(sessionId) !== onData) return; // It was stopped, or started once more.
        this.#undecided.delete(sessionId);
        subscribe(shared);
      })
      .catch(() => this.#services.reportProblem(sessionId, "start-failed"));
  }

  /**
   * Stops the collector when its last subscriber leaves. The cached record is kept as the next collector's initial
   * data.
   */
  stop(sessionId: string): void {
    this.#undecided.delete(sessionId);
    const target = this.#targetOf(sessionId);
    target?.subscribers.delete(sessionId);
    if (target?.subscribers.size !== 0) return;
    this.#stopCollector(target);
    this.#forgetProblems(target);
  }

  restart(sessionId: string): void {
    const target = this.#targetOf(sessionId);
    if (!target) return;
    this.#forgetProblems(target);
    this.#replaceCollector(target);
  }

  /**
   * Called when the session's connection is lost. If it was the source, another session with that server takes over.
   */
  invalidateSession(sessionId: string): void {
    this.stop(sessionId);
    for (const state of [this.#health, this.#pingActiveSessions, this.#machines]) state.delete(sessionId);
    // By the next link, the server may have started again, and a pid may belong to another process.
    const cached = this.#lastFullData.get(sessionId);
    if (cached) this.#lastFullData.set(sessionId, { ...cached, topProcesses: [] });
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
    const states = [this.#lastFullData, this.#health, this.#pingActiveSessions, this.#machines, this.#undecided];
    for (const state of states) state.clear();
  }

  #targetOf(sessionId: string): Target | undefined {
    return [...this.#targets].find(
      ({ subscribers, source }) => subscribers.has(sessionId) || source?.sessionId === sessionId,
    );
  }

  #connectedTargets(wantedKey: string | null): Target[] {
    if (wantedKey === null) return [];
    const { isConnected } = this.#services.ssh;
    return [...this.#targets].filter(({ key, source }) => key === wantedKey && source && isConnected(source.sessionId));
  }

  /** The running collector of the machine that the session is connected to. */
  async #findShared(sessionId: string, key: string | null): Promise<Target | undefined> {
    const sources = this.#connectedTargets(key).flatMap(({ source }) => source?.sessionId ?? []);
    const [machine, ...others] = await Promise.all([sessionId, ...sources].map((id) => this.#machineOf(id)));
    const same = sources.filter((_, index) => machine !== undefined && others[index] === machine);
    return this.#connectedTargets(key).find(({ source }) => source && same.includes(source.sessionId));
  }

  #machineOf(sessionId: string): Promise<string | undefined> {
    const machine =
      this.#machines.get(sessionId) ??
      this.#services.ssh.exec(sessionId, MACHINE_COMMAND, MACHINE_TIMEOUT_MS).then(
        (output) => output || undefined,
        (error) => {
          debugLog("monitor", `machine of ${sessionId} is unknown: ${messageOf(error)}`);
          this.#machines.delete(sessionId);
          return undefined;
        },
      );
    this.#machines.set(sessionId, machine);
    return machine;
  }

  #join({ subscribers, source }: Target, sessionId: string, onData: Subscriber): void {
    subscribers.set(sessionId, onData);
    source?.collector.latency.pingAtNextTick();
    const cached = this.#lastFullData.get(source?.sessionId ?? "");
    if (cached) onData(cached);
    for (const reason of this.#health.get(source?.sessionId ?? "")?.problems ?? []) {
      this.#services.reportProblem(sessionId, reason);
    }
  }

  /** The next collector may have none. */
  #forgetProblems({ source }: Target): void {
    this.#health.get(source?.sessionId ?? "")?.problems.clear();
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
      onProblem: (reason) => {
        for (const id of target.subscribers.keys()) this.#services.reportProblem(id, reason);
      },
      onStale: () => this.#replaceCollector(target),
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
