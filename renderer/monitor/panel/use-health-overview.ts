import { useState } from "react";
import type { MonitorData } from "../../../bridge/records/monitoring.ts";

const MAX_SAMPLE_AGE_MS = 2500;

export interface HealthOverviewSnapshot {
  sessionId: string;
  /** When the last fresh frame came. */
  frameAt: number;
  memory: MonitorData["memory"];
  /** Missing until two frames have come, also after a server was silent for long. */
  cpu?: { usage: number; measuredAt: number };
}

/**
 * CPU and memory of the session's last frame that was fresh: the record of a tab that comes back to the front may be
 * minutes old. A frame that could not measure the CPU says 0 %, so the former figure is kept for a while.
 */
export function useHealthOverviewSnapshot(sessionId: string, record?: MonitorData): HealthOverviewSnapshot | undefined {
  const [kept, keep] = useState<HealthOverviewSnapshot>();
  let snapshot = record && kept?.sessionId === sessionId ? kept : undefined;
  const { timestamp = 0, usage = 0, sampleWindowMs = 0 } = record?.cpu ?? {};
  if (record && timestamp !== snapshot?.frameAt && Date.now() - timestamp <= MAX_SAMPLE_AGE_MS) {
    const cpu = sampleWindowMs > 0 ? { usage, measuredAt: timestamp } : snapshot?.cpu;
    const isCurrent = cpu && timestamp - cpu.measuredAt <= MAX_SAMPLE_AGE_MS;
    snapshot = { sessionId, frameAt: timestamp, memory: record.memory, ...(isCurrent && { cpu }) };
  }
  if (snapshot !== kept) keep(snapshot);
  return snapshot;
}
