import type { MonitorData } from "../../../bridge/records/monitoring.ts";
import { debugLog, messageOf } from "../../utils/logs.ts";
import type { MonitorServices } from "../services.ts";
import { extractGpuBlocks, parseNvidiaSmiCsv } from "./gpu-blocks.ts";
import { extractProcessBlocks, parseProcessOutput, parseProcessTotal } from "./process-blocks.ts";
import { PROCESS_MONITOR_COMMAND } from "./process-script.ts";

const PROCESS_BUFFER_MAX = 1024 * 1024;
/** The number of CPUs that is assumed until a frame has reported it. */
const ASSUMED_CORES = 100;

export interface ProcessChannelEvents {
  /** The number of CPUs, or 0 while it is unknown. */
  coreCount(): number;
  onProcesses(figures: Pick<MonitorData, "topProcesses" | "processTotal">): void;
  onGpus(figures: Pick<MonitorData, "gpu">): void;
  /** The server has opened no channel. Some have no room for it beside the frames. */
  onRefused(): void;
}

/** Runs the process script on an SSH channel and parses its output. The watchdog reopens a silent channel. */
export class ProcessChannel {
  readonly #sessionId: string;
  readonly #ssh: MonitorServices["ssh"];
  readonly #events: ProcessChannelEvents;
  #buffer = "";
  #unsubscribe: (() => void) | undefined;

  constructor(sessionId: string, ssh: MonitorServices["ssh"], events: ProcessChannelEvents) {
    this.#sessionId = sessionId;
    this.#ssh = ssh;
    this.#events = events;
  }

  /** Opens the channel, and closes the previous one first. */
  open(): void {
    this.close();
    const unsubscribe = this.#ssh.onMonitorProcessData(this.#sessionId, (chunk) => this.#receive(chunk));
    this.#unsubscribe = unsubscribe;
    this.#ssh.monitorProcessOpen(this.#sessionId, PROCESS_MONITOR_COMMAND).catch((error) => {
      debugLog("monitor", `process channel failed for ${this.#sessionId}: ${messageOf(error)}`);
      unsubscribe();
      const isWanted = this.#unsubscribe === unsubscribe && this.#ssh.isConnected(this.#sessionId);
      if (isWanted) this.#events.onRefused();
    });
  }

  close(): void {
    if (!this.#unsubscribe) return;
    this.#unsubscribe();
    this.#unsubscribe = undefined;
    this.#buffer = "";
    this.#ssh.monitorProcessClose(this.#sessionId);
  }

  #receive(chunk: string): void {
    const gpus = extractGpuBlocks(this.#buffer + chunk);
    const processes = extractProcessBlocks(gpus.rest);
    this.#buffer = processes.rest.slice(-PROCESS_BUFFER_MAX);
    // If several blocks arrive together, only the latest is used, to avoid needless redraws of the windows.
    for (const block of gpus.blocks.slice(-1)) this.#applyGpuBlock(block);
    for (const block of processes.blocks.slice(-1)) this.#applyProcessBlock(block);
  }

  /** Keeps the known GPUs when a single run of nvidia-smi fails. */
  #applyGpuBlock(block: string): void {
    const devices = parseNvidiaSmiCsv(block);
    if (devices.length > 0) this.#events.onGpus({ gpu: { vendor: "nvidia", devices, sampledAt: Date.now() } });
  }

  #applyProcessBlock(block: string): void {
    const topProcesses = parseProcessOutput(block, (this.#events.coreCount() || ASSUMED_CORES) * 100);
    if (topProcesses.length === 0) return;
    const processTotal = parseProcessTotal(block);
    this.#events.onProcesses({ topProcesses, ...(processTotal && { processTotal }) });
  }
}
