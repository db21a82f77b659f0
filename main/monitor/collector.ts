import type { MonitorData, MonitorUnavailableReason } from "../../bridge/records/monitoring.ts";
import { debugLog } from "../utils/logs.ts";
import type { CollectorHealth } from "./collector-health.ts";
import { FrameChannel } from "./frames/frame-channel.ts";
import { LatencySampler } from "./latency-sampler.ts";
import { ProcessChannel } from "./processes/process-channel.ts";
import type { MonitorServices } from "./services.ts";

const WATCHDOG_PERIOD_MS = 2000;
const MONITOR_CONNECT_POLL_MS = 500;
const MONITOR_CONNECT_WAIT_MS = 60_000;
const MONITOR_FIRST_FRAME_GRACE_MS = 30_000;
const MONITOR_STALL_MS = 8000;
/** After so many checks in a row, a monitor that had to give up its channel is not expected to get it back soon. */
const CHECKS_WITHOUT_CHANNEL = 3;
/** The first failure is not reported: the collector only tries again. */
const FAILURES_BEFORE_REPORT = 2;

export interface CollectorOptions {
  sessionId: string;
  services: MonitorServices;
  health: CollectorHealth;
  /** The initial data, which is shown until new data arrives. */
  record: MonitorData;
  isViewed(): boolean;
  onRecord(record: MonitorData): void;
  /** Called every time the problem occurs, not only the first time. */
  onProblem(reason: MonitorUnavailableReason): void;
  /** The frames have stopped, or the session did not connect in time: the owner replaces this collector. */
  onStale(): void;
}

/** Monitors one server over two SSH channels of a session, and keeps the latest data. */
export class Collector {
  readonly latency: LatencySampler;
  readonly #options: CollectorOptions;
  readonly #frames: FrameChannel;
  readonly #processes: ProcessChannel;
  readonly #watchdog: NodeJS.Timeout;
  #connectPoll: NodeJS.Timeout | undefined;
  #record: MonitorData;
  /**
   * When the last process block arrived or the process channel was last opened, whichever is later. 0 before the
   * channel is first opened.
   */
  #processesHeardAt = 0;
  #silentReopens = 0;
  readonly #checksWithoutChannel = { shell: 0, process: 0 };

  constructor(options: CollectorOptions) {
    const { sessionId, services, health, record, isViewed } = options;
    this.#options = options;
    this.#record = record;
    this.#frames = new FrameChannel(sessionId, services, {
      onOpen: () => this.#openProcessChannel(),
      onFigures: (figures) => {
        health.frameParsed();
        this.#update({ ...figures, ping: this.latency.latest ?? this.#record.ping });
      },
      onProblem: (reason) => {
        if (reason === "shell-open-failed" || reason === "remote-shell-unsupported") health.backOff();
        this.#report(reason);
      },
    });
    this.#processes = new ProcessChannel(sessionId, services.ssh, {
      coreCount: () => this.#record.cpu.cores.length,
      onProcesses: (figures) => {
        health.processesParsed();
        health.processBlockGapMs = performance.now() - this.#processesHeardAt;
        this.#processesHeardAt = performance.now();
        this.#silentReopens = 0;
        this.#update(figures);
      },
      onGpus: (figures) => this.#update(figures),
      onRefused: () => {
        this.#silentReopens = 0; // A channel that is not open is not silent.
        this.#report("process-open-failed");
      },
    });
    if (this.#isConnected) this.#frames.open();
    else this.#waitForConnection();
    this.latency = new LatencySampler(sessionId, services, isViewed);
    this.#watchdog = setInterval(() => {
      this.#checkProcesses();
      this.#checkFrames();
    }, WATCHDOG_PERIOD_MS);
  }

  stop(): void {
    clearInterval(this.#watchdog);
    clearInterval(this.#connectPoll);
    this.latency.stop();
    this.#frames.close();
    this.#processes.close();
  }

  get #isConnected(): boolean {
    return this.#options.services.ssh.isConnected(this.#options.sessionId);
  }

  #isInterrupted(kind: "shell" | "process"): boolean {
    return this.#options.services.ssh.isMonitorInterrupted(this.#options.sessionId, kind);
  }

  /** Is true once for each long interruption. */
  #isLongInterrupted(kind: "shell" | "process"): boolean {
    const checks = this.#isInterrupted(kind) ? this.#checksWithoutChannel[kind] + 1 : 0;
    this.#checksWithoutChannel[kind] = checks;
    return checks === CHECKS_WITHOUT_CHANNEL;
  }

  #update(figures: Partial<MonitorData>): void {
    this.#record = { ...this.#record, ...figures };
    this.#options.onRecord(this.#record);
  }

  #report(reason: MonitorUnavailableReason): void {
    const { sessionId, health, onProblem } = this.#options;
    debugLog("monitor", `channel problem reported: ${reason}, sessionId=${sessionId}`);
    health.problems.add(reason);
    onProblem(reason);
  }

  #waitForConnection(): void {
    const { sessionId, onStale } = this.#options;
    const deadline = performance.now() + MONITOR_CONNECT_WAIT_MS;
    const wait = `sessionId=${sessionId}, waitMs=${MONITOR_CONNECT_WAIT_MS}`;
    debugLog("monitor", `waiting for connection before opening shell, ${wait}`);
    this.#connectPoll = setInterval(() => {
      if (!this.#isConnected && performance.now() < deadline) return;
      clearInterval(this.#connectPoll);
      const action = this.#isConnected ? "start" : "report-timeout";
      debugLog("monitor", `connection wait finished: action=${action}, sessionId=${sessionId}`);
      if (action === "start") {
        this.#frames.open();
      } else {
        this.#report("connect-timeout");
        onStale();
      }
    }, MONITOR_CONNECT_POLL_MS);
  }

  #openProcessChannel(): void {
    if (!this.#isConnected) return;
    this.#processesHeardAt = performance.now();
    this.#processes.open();
  }

  #checkProcesses(): void {
    const { health } = this.#options;
    if (this.#processesHeardAt === 0) return;
    if (this.#isInterrupted("process")) this.#processesHeardAt = performance.now();
    if (this.#isLongInterrupted("process")) this.#report("process-open-failed");
    const silentMs = performance.now() - this.#processesHeardAt;
    const thresholdMs = health.processSilenceThresholdMs;
    if (silentMs <= thresholdMs || health.isBackingOff || !this.#isConnected) return;
    debugLog("monitor", `process channel silent for ${silentMs}ms (threshold=${thresholdMs}ms), reopening`);
    this.#openProcessChannel();
    if (++this.#silentReopens < FAILURES_BEFORE_REPORT) return;
    this.#report("process-silent");
    health.backOff();
  }

  #checkFrames(): void {
    const { sessionId, health, onStale } = this.#options;
    if (this.#isInterrupted("shell")) this.#frames.lastDataAt = performance.now();
    const { lastDataAt, isOpen, hasParsedFrame } = this.#frames;
    if (this.#isLongInterrupted("shell") && isOpen && !hasParsedFrame) {
      this.#report("shell-open-failed");
      health.backOff();
    }
    const graceMs = hasParsedFrame ? MONITOR_STALL_MS : MONITOR_FIRST_FRAME_GRACE_MS;
    if (lastDataAt === 0 || performance.now() - lastDataAt <= graceMs || health.isBackingOff) return;
    debugLog("monitor", `watchdog rebuilding stale channels for ${sessionId}`);
    if (!hasParsedFrame && ++health.rebuildsWithoutFrame >= FAILURES_BEFORE_REPORT) {
      // The channel does not open if, for example, a start-up file of the account's shell never ends.
      this.#report(isOpen ? "no-valid-frames" : "shell-open-failed");
      health.backOff();
    }
    onStale();
  }
}
