import type { MonitorData, TopProcess } from "../../bridge/records/monitoring.ts";
import { processesEqual, stabilizeTopProcesses } from "./process-order.ts";

/** One second of the network chart. */
export interface NetworkBar {
  id: number;
  iface: string;
  /** Bytes per second; null when the sample was stale. */
  rx: number | null;
  tx: number | null;
  /** The core's rates were still warming up: the bar is drawn, but does not set the scale. */
  warm?: boolean;
  at?: number;
}

export interface MonitorHistory {
  /** Of `selectedIface` only, oldest first. */
  netBars: readonly NetworkBar[];
  /** In a stable order: a process moves only if its load has clearly changed. */
  topProcesses: readonly TopProcess[];
  /** As last received, busiest first. */
  rawTopProcesses: readonly TopProcess[];
  hasProcessSnapshot: boolean;
  /** Empty until one is chosen. */
  selectedIface: string;
  processTotal?: number;
}

export interface HistoryUpdate {
  data: MonitorData;
  /** The most bars to keep. */
  maxLen: number;
  selectedIface?: string;
  netBars?: readonly NetworkBar[];
  /** Whether the record's processes have come since the update before, and are not only the last ones once more. */
  hasNewProcesses?: boolean;
}

export const EMPTY_HISTORY: MonitorHistory = {
  netBars: [],
  topProcesses: [],
  rawTopProcesses: [],
  hasProcessSnapshot: false,
  selectedIface: "",
};

/** Seeded with the time, so that the bars which a tab brings from another window have other ids. */
let lastBarId = Date.now();
export const nextNetworkBarId = (): number => ++lastBarId;

/** Returns the same history, with the same lists in it, as far as nothing has changed. */
export function updateHistory(stored: MonitorHistory, update: HistoryUpdate): MonitorHistory {
  const { data, maxLen, selectedIface, netBars = [] } = update;
  let history = stored;
  if (selectedIface && selectedIface !== history.selectedIface) history = { ...history, selectedIface, netBars: [] };
  history = appendMatchingNetworkBars(history, netBars, maxLen);
  const { topProcesses: rawTopProcesses } = data;
  if (rawTopProcesses.length > 0 && !processesEqual(history.rawTopProcesses, rawTopProcesses)) {
    const stable = stabilizeTopProcesses(history.topProcesses, rawTopProcesses);
    const topProcesses = processesEqual(history.topProcesses, stable) ? history.topProcesses : stable;
    history = { ...history, topProcesses, rawTopProcesses, hasProcessSnapshot: true };
  }
  const { processTotal = history.processTotal } = data;
  return processTotal === history.processTotal ? history : { ...history, processTotal };
}

function appendMatchingNetworkBars(history: MonitorHistory, bars: readonly NetworkBar[], maxLen: number) {
  const matching = bars.filter(({ iface }) => !iface || !history.selectedIface || iface === history.selectedIface);
  return matching.length > 0 ? { ...history, netBars: [...history.netBars, ...matching].slice(-maxLen) } : history;
}
