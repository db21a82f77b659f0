import { useState } from "react";
import type { MonitorData } from "../../../bridge/records/monitoring.ts";

const MAX_SAMPLE_AGE_MS = 2500;

export interface HealthOverviewSnapshot {
  sessionId: string;
  cpuTimestamp: number;
  cpuUsage: number;
  memory: MonitorData["memory"];
}

/**
 * CPU and memory of the session's last frame that was fresh and could measure the CPU. A frame that could not says 0 %,
 * and the record of a tab that comes back to the front may be minutes old.
 */
export function useHealthOverviewSnapshot(sessionId: string, record?: MonitorData): HealthOverviewSnapshot | undefined {
  const [kept, keep] = useState<HealthOverviewSnapshot>();
  let snapshot = record && kept?.sessionId === sessionId ? kept : undefined;
  if (record && record.cpu.timestamp !== snapshot?.cpuTimestamp && isUsable(record.cpu)) {
    snapshot = { sessionId, cpuTimestamp: record.cpu.timestamp, cpuUsage: record.cpu.usage, memory: record.memory };
  }
  if (snapshot !== kept) keep(snapshot);
  return snapshot;
}

const isUsable = ({ timestamp, sampleWindowMs }: MonitorData["cpu"]): boolean =>
  sampleWindowMs > 0 && Date.now() - timestamp <= MAX_SAMPLE_AGE_MS;
