import type { MonitorData } from "../../bridge/records/monitoring.ts";

/** Before any figures have come. The CPU timestamp is 0, which tells the page that no frame has arrived. */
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
