/*
 * Turns the kernel's CPU tick counters into usage percentages. The counters are running totals, so
 * current load shows only in the difference of two readings: parseCpuCounters makes a snapshot of
 * each, and cpuUsageBetween compares two, the older first.
 */
import { fieldsOf, linesOf } from "../remote-script.ts";

interface Ticks {
  total: number;
  idle: number;
}

export interface CpuCounters extends Ticks {
  cores: Ticks[];
}

export interface OwnCpuFigures {
  usage?: number;
  cores: number[];
}

export function parseCpuCounters(output: string): CpuCounters | undefined {
  let whole: Ticks | undefined;
  const cores: Ticks[] = [];
  for (const [name = "", ...fields] of linesOf(output).map(fieldsOf)) {
    // The guest times after the eighth field are already contained in the user and nice times, so
    // adding them would count them twice.
    const numbers = fields.slice(0, 8).map(Number);
    const total = numbers.reduce((sum, ticks) => sum + (ticks || 0), 0);
    const [, , , idle = Number.NaN, waitingForIo] = numbers;
    if (Number.isNaN(idle) || total <= 0) continue;
    const ticks = { total, idle: idle + (waitingForIo || 0) };
    if (name === "cpu") whole = ticks;
    else if (/^cpu\d+$/.test(name)) cores.push(ticks);
  }
  return whole && { ...whole, cores };
}

/** Percent with one decimal; none when the counters have stood still or gone back, as after a reboot. */
function usageBetween(earlier: Ticks | undefined, later: Ticks): number | undefined {
  if (!earlier) return undefined;
  const total = later.total - earlier.total;
  const idle = later.idle - earlier.idle;
  if (total <= 0 || idle < 0 || idle > total) return undefined;
  // When total has grown by 200 ticks and idle by 150, this gives 50 / 200, or 25 percent.
  return Math.round(((total - idle) / total) * 1000) / 10;
}

/**
 * Cores are paired by their place in the list. One without a usable difference counts as 0, while
 * the overall usage stays undefined.
 */
export function cpuUsageBetween(earlier: CpuCounters, later: CpuCounters): OwnCpuFigures {
  return {
    usage: usageBetween(earlier, later),
    cores: later.cores.map((core, place) => usageBetween(earlier.cores[place], core) ?? 0),
  };
}
