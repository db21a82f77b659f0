import type { MonitorData } from "../../bridge/records/monitoring.ts";
import { type NetworkBar, nextNetworkBarId } from "./history.ts";
import { type MonitorBatchEntry, useMonitorStore } from "./monitor-store.ts";
import { selectPreferredNetworkInterface } from "./network-interface.ts";
import { ProcessListThrottle } from "./process-list-throttle.ts";
import { isSampleStale, NETWORK_STALE_MS } from "./staleness.ts";

const FLUSH_DELAY_MS = 120;
const FLUSH_DELAY_WHILE_MOVING_MS = 500;
const NETWORK_TICK_MS = 1000;
const MAX_NET_HISTORY = 480;

interface SessionBuffer {
  /** The last record, with the process list that is on show. */
  latest: MonitorData;
  processes: ProcessListThrottle;
  /** A process list has come since the last flush. */
  hasNewProcesses: boolean;
  pendingBars: NetworkBar[];
}

/** Gathers the records of all sessions into few store writes, and makes the network bars by its own clock. */
export class MonitorDataPipeline {
  readonly #connectedIds: readonly string[];
  readonly #sessions = new Map<string, SessionBuffer>();
  readonly #pending = new Map<string, SessionBuffer>();
  #flushTimer: ReturnType<typeof setTimeout> | undefined;
  #tickTimer: ReturnType<typeof setTimeout> | undefined;
  #isMoving = false;
  #isHidden = false;

  constructor(connectedIds: readonly string[]) {
    this.#connectedIds = connectedIds;
    this.#startNetworkClock();
  }

  receive(sessionId: string, data: MonitorData): void {
    const session = this.#sessions.get(sessionId) ?? this.#addSession(sessionId, data);
    session.latest = { ...data, topProcesses: session.processes.offer(data.topProcesses) };
    session.hasNewProcesses ||= data.topProcesses.length > 0;
    this.#markPending(sessionId, session);
  }

  setMoving(isMoving: boolean): void {
    this.#isMoving = isMoving;
    if (!isMoving) this.flush();
  }

  /**
   * A minimised window follows no server, so it draws nothing and makes no bars: the chart marks that time as a gap.
   */
  setHidden(isHidden: boolean): void {
    this.#isHidden = isHidden;
    clearTimeout(this.#tickTimer);
    if (isHidden) return;
    this.#startNetworkClock();
    this.flush();
  }

  flush(): void {
    clearTimeout(this.#flushTimer);
    this.#flushTimer = undefined;
    const entries = Array.from(this.#pending, ([sessionId, session]): MonitorBatchEntry => {
      const { latest: data, hasNewProcesses } = session;
      const selectedIface = chartedInterface(sessionId, data);
      const netBars = session.pendingBars.splice(0);
      session.hasNewProcesses = false;
      return { sessionId, payload: { data, maxLen: MAX_NET_HISTORY, selectedIface, netBars, hasNewProcesses } };
    });
    this.#pending.clear();
    useMonitorStore.getState().ingestMonitorDataBatch(entries);
  }

  forget(sessionId: string): void {
    this.#sessions.get(sessionId)?.processes.cancel();
    this.#sessions.delete(sessionId);
    this.#pending.delete(sessionId);
  }

  end(): void {
    this.flush();
    clearTimeout(this.#tickTimer);
    for (const sessionId of this.#sessions.keys()) this.forget(sessionId);
  }

  #addSession(sessionId: string, latest: MonitorData): SessionBuffer {
    const processes = new ProcessListThrottle((topProcesses) => {
      session.latest = { ...session.latest, topProcesses };
      this.#markPending(sessionId, session);
    });
    const session: SessionBuffer = { latest, processes, hasNewProcesses: false, pendingBars: [] };
    this.#sessions.set(sessionId, session);
    return session;
  }

  #markPending(sessionId: string, session: SessionBuffer): void {
    this.#pending.set(sessionId, session);
    if (this.#isHidden) return;
    this.#flushTimer ??= setTimeout(() => this.flush(), this.#isMoving ? FLUSH_DELAY_WHILE_MOVING_MS : FLUSH_DELAY_MS);
  }

  #startNetworkClock(): void {
    if (this.#connectedIds.length > 0) this.#scheduleNetworkTick(performance.now() + NETWORK_TICK_MS);
  }

  /** Ticks keep to a grid of whole seconds; after timers were held back for long, a new grid begins. */
  #scheduleNetworkTick(dueAt: number): void {
    const tick = () => {
      this.#appendNetworkBars();
      const nextAt = dueAt + NETWORK_TICK_MS;
      const now = performance.now();
      this.#scheduleNetworkTick(now - nextAt > NETWORK_TICK_MS ? now + NETWORK_TICK_MS : nextAt);
    };
    this.#tickTimer = setTimeout(tick, Math.max(0, dueAt - performance.now()));
  }

  #appendNetworkBars(): void {
    for (const [sessionId, session] of this.#sessions) {
      const bar = this.#connectedIds.includes(sessionId) && makeNetworkBar(sessionId, session.latest);
      if (!bar) continue;
      if (session.pendingBars.push(bar) > MAX_NET_HISTORY) session.pendingBars.shift();
      this.#markPending(sessionId, session);
    }
  }
}

function chartedInterface(sessionId: string, { network }: MonitorData): string | undefined {
  return selectPreferredNetworkInterface(
    network,
    useMonitorStore.getState().getSessionHistory(sessionId).selectedIface,
  );
}

function makeNetworkBar(sessionId: string, data: MonitorData): NetworkBar | undefined {
  const iface = chartedInterface(sessionId, data);
  const stats = data.network.interfaces.find(({ name }) => name === iface);
  if (!stats) return undefined;
  const at = Date.now();
  const { timestamp, ratesReady } = data.network;
  const isKnown = ratesReady !== false && !isSampleStale(timestamp, at, NETWORK_STALE_MS);
  const rates = isKnown ? { rx: stats.rxRate, tx: stats.txRate } : { rx: null, tx: null };
  return { id: nextNetworkBarId(), iface: stats.name, ...rates, warm: stats.warm, at };
}
