import type { MonitorData, TopProcess } from "../../bridge/records/monitoring.ts";
import { createDefaultRecord } from "../../main/monitor/default-record.ts";
import { extractMonitorFrames } from "../../main/monitor/frames/frame-format.ts";
import { FrameParser } from "../../main/monitor/frames/frame-parser.ts";

export interface FrameOptions {
  uptimeMs?: number;
  dtMs?: number;
  /** Ticks since the start, of each of the two CPUs. */
  ticks?: { busy: number; idle: number };
  /** What eth0 has received; it has sent half as much. */
  bytes?: number;
  route4?: string;
  route6?: string;
  disks?: string;
  speeds?: string;
}

/** A frame as a server prints it: by default a quarter of two CPUs is busy, and eth0 receives 2048 bytes a second. */
export function frameText(seq: number, options: FrameOptions = {}): string {
  const { uptimeMs = 90_000_000 + seq * 1000, dtMs = seq === 0 ? 0 : 1000, bytes = seq * 2048 } = options;
  const { ticks = { busy: seq * 25, idle: seq * 75 }, route4 = "", route6 = "", disks = "", speeds = "" } = options;
  const cpu = (name: string, count: number) => `${name} ${ticks.busy * count} 0 0 ${ticks.idle * count} 0 0 0 0 7 7`;
  return `MON2 ${seq} ${uptimeMs} ${dtMs} 0 ${dtMs >= 500 ? 1 : 0}
---S1---
${[cpu("cpu ", 2), cpu("cpu0", 1), cpu("cpu1", 1)].join("\n")}
---S1---
MemTotal: 4194304 kB\nMemFree: 1048576 kB\nBuffers: 0 kB\nCached: 1048576 kB\nSwapCached: 5 kB
---S1---
Inter-|   Receive\n face |bytes
    lo: 0 0 0 0 0 0 0 0 0 0
  eth0:${bytes} 0 0 0 0 0 0 0 ${bytes / 2} 0
---ROUTE4---\n${route4}
---ROUTE6---\n${route6}
---S1---
0.15 0.10 0.05 1/99 1234
---S1---\n${disks}
---SPEED---\n${speeds}
---CONN---\n
---S1---
---MON_END--- ${seq}---
`;
}

/** The figures of each frame in the text that one collector accepts. */
export function parseFrames(text: string) {
  const parser = new FrameParser();
  return extractMonitorFrames(text).frames.flatMap((frame) => parser.parseMonitorFrame(frame) ?? []);
}

/** The record after a second default frame that has arrived just now. */
export function monitorRecord(changes: Partial<MonitorData> = {}): MonitorData {
  return { ...createDefaultRecord(), ...parseFrames(frameText(0) + frameText(1)).at(-1), ...changes };
}

export function topProcess(name: string, cpu: number, megabytes = 10): TopProcess {
  const memory = { mem: `${megabytes}M`, memBytes: megabytes * 1024 * 1024, vszKb: 0 };
  return { pid: name, name, command: name, cpu: cpu.toFixed(1), user: "root", state: "S", ppid: 1, ...memory };
}
