import type { MonitorData } from "../../bridge/records/monitoring.ts";
import type { MonitorHistory } from "../monitor/history.ts";
import { useMonitorStore } from "../monitor/monitor-store.ts";

/** A session's last sample and its network chart. */
export interface MonitorSnapshot {
  data?: MonitorData;
  history?: Pick<MonitorHistory, "netBars" | "selectedIface" | "processTotal">;
}

export function captureMonitorSnapshot(sessionId: string): MonitorSnapshot | undefined {
  const { monitorData, sessionHistory } = useMonitorStore.getState();
  const [data, history] = [monitorData.get(sessionId), sessionHistory.get(sessionId)];
  if (!history) return data && { data };
  const { netBars, selectedIface, processTotal } = history;
  return { data, history: { netBars, selectedIface, processTotal } };
}

export function restoreMonitorSnapshot(sessionId: string, snapshot: MonitorSnapshot | undefined): void {
  if (!snapshot) return;
  const { data, history } = snapshot;
  useMonitorStore.setState(({ monitorData, lastFrameAt, sessionHistory, getSessionHistory }) => ({
    ...(data && {
      monitorData: new Map(monitorData).set(sessionId, data),
      lastFrameAt: new Map(lastFrameAt).set(sessionId, data.cpu.timestamp),
    }),
    ...(history && {
      sessionHistory: new Map(sessionHistory).set(sessionId, mergeHistory(getSessionHistory(sessionId), history, data)),
    }),
  }));
}

function mergeHistory(
  previous: MonitorHistory,
  { netBars, selectedIface, processTotal = previous.processTotal }: NonNullable<MonitorSnapshot["history"]>,
  data: MonitorData | undefined,
): MonitorHistory {
  const topProcesses = data?.topProcesses ?? previous.topProcesses;
  const rawTopProcesses = data?.topProcesses ?? previous.rawTopProcesses;
  const hasProcessSnapshot = rawTopProcesses.length > 0 || previous.hasProcessSnapshot;
  return { netBars, topProcesses, rawTopProcesses, hasProcessSnapshot, selectedIface, processTotal };
}
