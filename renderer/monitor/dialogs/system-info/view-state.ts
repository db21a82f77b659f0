import type { MonitorData } from "../../../../bridge/records/monitoring.ts";
import type { OwnCpuFigures } from "./cpu-counters.ts";
import type { SystemLiveInfo, SystemStaticInfo } from "./parsers.ts";

const HISTORY_LENGTH = 60;

export interface SystemInfoViewState {
  /** `usage` is missing until something has measured it. */
  cpu: { usage?: number; cores: number[] };
  /** Missing until the server has reported it. */
  memory?: { percent: number; used: number; total: number; swapUsed: number; swapTotal: number };
}

interface ViewSources {
  facts?: SystemStaticInfo;
  live?: SystemLiveInfo;
  record?: MonitorData;
  isMonitorCpuUsable: boolean;
  ownCpu: OwnCpuFigures;
}

/** The monitor's figures where it has them, else the dialog's own. */
export function getSystemInfoViewState(sources: ViewSources): SystemInfoViewState {
  const { facts, record, isMonitorCpuUsable, ownCpu } = sources;
  const cpu = record && isMonitorCpuUsable ? record.cpu : { usage: ownCpu.usage, cores: ownCpu.cores };
  const cores = cpu.cores.slice(0, facts?.cpuCores || undefined);
  return { cpu: { usage: cpu.usage, cores }, memory: memoryView(sources) };
}

function memoryView({ facts, live, record }: ViewSources): SystemInfoViewState["memory"] {
  // The record of a server without bash holds only processes, and zeros for the rest.
  if (record?.memory.total) return { ...record.memory, percent: record.memory.usagePercent };
  if (!live) return undefined;
  const { memUsed: used, swapUsed, swapTotal } = live;
  const total = facts?.totalMemBytes ?? 0;
  return { used, total, percent: percentOf(used, total), swapUsed, swapTotal };
}

export const percentOf = (part: number, whole: number): number => (whole > 0 ? (part / whole) * 100 : 0);

export const clampPercent = (percent: number): number => Math.min(100, Math.max(0, percent));

export interface CoreHistory {
  sessionId?: string;
  /** Of the last frame that was taken in. */
  timestamp: number;
  /** For each thread, oldest first. */
  values: readonly (readonly number[])[];
}

export const EMPTY_CORE_HISTORY: CoreHistory = { timestamp: 0, values: [] };

/** Grows by one value a frame; the same history when there is nothing new. */
export function advanceCoreHistory(
  history: CoreHistory,
  sessionId: string | undefined,
  timestamp: number,
  cores: readonly number[],
): CoreHistory {
  const own = history.sessionId === sessionId ? history : EMPTY_CORE_HISTORY;
  if (!timestamp || cores.length === 0) return own;
  const goesOn = timestamp >= own.timestamp && cores.length === own.values.length;
  if (goesOn && timestamp === own.timestamp) return own;
  const values = cores.map((usage, place) =>
    [...((goesOn && own.values[place]) || []), clampPercent(usage)].slice(-HISTORY_LENGTH),
  );
  return { sessionId, timestamp, values };
}

export function fmtUptime(seconds: number, units: { day: string; hour: string; minute: string }): string {
  if (seconds <= 0) return "-";
  const days = Math.floor(seconds / 86_400);
  const hours = Math.floor((seconds % 86_400) / 3600);
  const minutes = Math.floor((seconds % 3600) / 60);
  return [days > 0 && days + units.day, hours > 0 && hours + units.hour, minutes + units.minute]
    .filter(Boolean)
    .join(" ");
}
