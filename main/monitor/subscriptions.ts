import type { MonitorData, MonitorUnavailableReason, TopProcess } from "../../bridge/records/monitoring.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { MonitorManager } from "./monitor-manager.ts";
import type { MonitorServices } from "./services.ts";

/**
 * How long a monitor keeps running without subscribers, so that switching between tabs does not restart its scripts.
 */
const MONITOR_IDLE_STOP_MS = 60_000;

export interface MonitorPages {
  sendData(windowId: number, sessionId: string, data: MonitorData): void;
  sendProblem(windowId: number, sessionId: string, reason: MonitorUnavailableReason): void;
}

/** Tracks which windows are subscribed to the monitor of each session. */
export class MonitorSubscriptions {
  readonly #manager: MonitorManager;
  readonly #pages: MonitorPages;
  readonly #isWindowMoving: () => boolean;
  /** Page ids by session id. A session without subscribers has no entry. */
  readonly #subscribers = new Map<string, Set<number>>();
  readonly #pendingStops = new Map<string, NodeJS.Timeout>();
  /** The last process list that was sent for each session. It is large, so an unchanged list is not sent again. */
  readonly #sentProcesses = new Map<string, TopProcess[]>();
  readonly #notifiedProblems = new Map<string, Set<MonitorUnavailableReason>>();

  constructor(services: Omit<MonitorServices, "reportProblem">, pages: MonitorPages) {
    this.#pages = pages;
    this.#isWindowMoving = services.isWindowMoving;
    this.#manager = new MonitorManager({
      ...services,
      reportProblem: (sessionId, reason) => this.#notifyProblem(sessionId, reason),
    });
  }

  subscribe(sessionId: string, windowId: number): void {
    this.#cancelPendingStop(sessionId);
    this.#subscribers.set(sessionId, (this.#subscribers.get(sessionId) ?? new Set<number>()).add(windowId));
    this.#sentProcesses.delete(sessionId);
    this.#manager.setPingActive(sessionId, true);
    try {
      this.#manager.start(sessionId, (data) => this.#forward(sessionId, data));
    } catch (error) {
      debugLog("monitor", `ensureMonitorForwarder failed for ${sessionId}: ${messageOf(error)}`);
      this.#notifyProblem(sessionId, "start-failed");
    }
  }

  /** Starts a new collector, also for the other sessions that use it. A problem that persists is reported again. */
  restart(sessionId: string, windowId: number): void {
    this.#notifiedProblems.delete(sessionId);
    this.#manager.restart(sessionId);
    this.subscribe(sessionId, windowId);
  }

  unsubscribe(sessionId: string, windowId: number): void {
    const windowIds = this.#subscribers.get(sessionId);
    if (!windowIds?.delete(windowId) || windowIds.size > 0) return;
    this.#subscribers.delete(sessionId);
    this.#manager.setPingActive(sessionId, false);
    const timer = setTimeout(() => this.#stopMonitor(sessionId), MONITOR_IDLE_STOP_MS);
    this.#pendingStops.set(sessionId, timer.unref());
  }

  unsubscribePage(windowId: number): void {
    for (const sessionId of this.#subscribers.keys()) this.unsubscribe(sessionId, windowId);
  }

  /**
   * Called when the connection is lost. The windows stay subscribed, and request the monitor again after a reconnect.
   */
  linkLost(sessionId: string): void {
    this.#manager.invalidateSession(sessionId);
    this.#stopMonitor(sessionId);
  }

  stopAll(): void {
    this.#manager.stopAll();
  }

  #stopMonitor(sessionId: string): void {
    this.#cancelPendingStop(sessionId);
    this.#notifiedProblems.delete(sessionId);
    this.#sentProcesses.delete(sessionId);
    this.#manager.stop(sessionId);
  }

  #cancelPendingStop(sessionId: string): void {
    clearTimeout(this.#pendingStops.get(sessionId));
    this.#pendingStops.delete(sessionId);
  }

  #forward(sessionId: string, data: MonitorData): void {
    const windowIds = this.#subscribers.get(sessionId);
    if (!windowIds || this.#isWindowMoving()) return;
    const isRepeated = data.topProcesses === this.#sentProcesses.get(sessionId);
    this.#sentProcesses.set(sessionId, data.topProcesses);
    const event = isRepeated ? { ...data, topProcesses: [] } : data;
    for (const windowId of windowIds) this.#pages.sendData(windowId, sessionId, event);
  }

  /** Reports each reason only once until the session's monitor is stopped. */
  #notifyProblem(sessionId: string, reason: MonitorUnavailableReason): void {
    const windowIds = this.#subscribers.get(sessionId);
    const notified = this.#notifiedProblems.get(sessionId) ?? new Set();
    if (!windowIds || notified.has(reason)) return;
    this.#notifiedProblems.set(sessionId, notified.add(reason));
    debugLog("monitor", `channel unavailable for ${sessionId}: ${reason}`);
    for (const windowId of windowIds) this.#pages.sendProblem(windowId, sessionId, reason);
  }
}
