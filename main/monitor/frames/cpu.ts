import type { MonitorData } from "../../../bridge/records/monitoring.ts";
import { fieldsOf, numberOrZero } from "../fields.ts";
import type { MonitorFrameMeta } from "./frame-format.ts";

/** More than any server has. */
const MAX_CPU_CORES = 1024;

interface Ticks {
  total: number;
  idle: number;
}

/** Computes the CPU usage from the tick counters of successive frames. */
export class CpuMeter {
  #previous: { all: Ticks; cores: Ticks[] } | undefined;

  parseCPU(stat: string, { valid, dtMs }: MonitorFrameMeta): MonitorData["cpu"] {
    const lines = stat.split("\n", MAX_CPU_CORES + 1);
    const all = ticksOf(lines.find((line) => /^cpu\s/.test(line)) ?? "");
    const cores = lines.filter((line) => /^cpu\d/.test(line)).map(ticksOf);
    const base = valid && dtMs > 0 ? this.#previous : undefined;
    this.#previous = { all, cores };
    return {
      usage: busyPercent(all, base?.all),
      cores: cores.map((ticks, index) => busyPercent(ticks, base?.cores[index])),
      timestamp: Date.now(),
      sampleWindowMs: base ? dtMs : 0,
    };
  }
}

/**
 * Reads user, nice, system, idle, iowait, irq, softirq and steal. The guest times after them are skipped, because user
 * and nice already include them.
 */
function ticksOf(line: string): Ticks {
  const figures = fieldsOf(line).slice(1, 9).map(numberOrZero);
  const [, , , idle = 0, iowait = 0] = figures;
  return { total: figures.reduce((sum, ticks) => sum + ticks, 0), idle: idle + iowait };
}

function busyPercent(current: Ticks, base: Ticks | undefined): number {
  if (!base) return 0;
  const total = current.total - base.total;
  const idle = current.idle - base.idle;
  return total > 0 && idle >= 0 && idle <= total ? Math.round(((total - idle) / total) * 100) : 0;
}
