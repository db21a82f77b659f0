import type { MonitorData } from "../../../bridge/records/monitoring.ts";
import { debugLog } from "../../utils/logs.ts";
import { fieldsOf, numberOrZero } from "../fields.ts";
import { CpuMeter } from "./cpu.ts";
import { parseDiskOutput } from "./disks.ts";
import { type MonitorFrame, splitMonitorFrameSections } from "./frame-format.ts";
import { parseMemory } from "./memory.ts";
import { NetworkMeter } from "./network.ts";

/** The part of the monitoring record that a frame updates. Only some frames include the disks. */
export type FrameFigures = Pick<MonitorData, "cpu" | "memory" | "network" | "load" | "uptime"> &
  Partial<Pick<MonitorData, "disk">>;

/** Parses the frames of a channel in order. The script may have to start anew, and then counts from 0 again. */
export class FrameParser {
  readonly #cpu = new CpuMeter();
  readonly #network = new NetworkMeter();
  #lastSeq = -1;

  /** Returns undefined for a repeated or incomplete frame, which leaves the state unchanged. */
  parseMonitorFrame({ frame, meta }: MonitorFrame): FrameFigures | undefined {
    if (meta.seq > 0 && meta.seq <= this.#lastSeq) return undefined;
    const sections = splitMonitorFrameSections(frame);
    if (!sections) {
      debugLog("monitor", "frame incomplete: sections not recognized");
      return undefined;
    }
    const { stat, memory, network, load, disk, speed } = sections;
    if (!stat.trimStart().startsWith("cpu ")) return undefined;
    const hasMemory = memory.includes("MemTotal:");
    const hasLoad = /^\d+\.\d+\s+\d+\.\d+\s+\d+\.\d+/.test(load.trimStart());
    if (!hasMemory || !hasLoad) {
      debugLog("monitor", `frame incomplete: mem=${hasMemory} load=${hasLoad}`);
      return undefined;
    }
    this.#lastSeq = meta.seq;
    const [load1 = 0, load5 = 0, load15 = 0] = fieldsOf(load).map(numberOrZero);
    return {
      cpu: this.#cpu.parseCPU(stat, meta),
      memory: parseMemory(memory),
      network: this.#network.parseNetwork(network, speed, meta),
      load: { load1, load5, load15 },
      uptime: meta.uptimeMs / 1000,
      ...(disk.trim() && { disk: { partitions: parseDiskOutput(disk), timestamp: Date.now() } }),
    };
  }
}
