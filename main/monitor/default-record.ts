import type { MonitorData } from "../../bridge/records/monitoring.ts";

/** The record before any data has arrived. The CPU timestamp 0 tells the page that there has been no frame yet. */
export function createDefaultRecord(): MonitorData {
  const timestamp = Date.now();
  return {
    cpu: { usage: 0, cores: [], timestamp: 0, sampleWindowMs: 0 },
    memory: {
      total: 0,
      used: 0,
      free: 0,
      buffers: 0,
      cached: 0,
      swapTotal: 0,
      swapUsed: 0,
      swapFree: 0,
      usagePercent: 0,
      timestamp,
    },
    network: { interfaces: [], timestamp },
    disk: { partitions: [], timestamp },
    load: { load1: 0, load5: 0, load15: 0 },
    ping: { latency: -1 },
    uptime: 0,
    topProcesses: [],
  };
}
