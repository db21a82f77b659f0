import type { TopProcess } from "../../bridge/records/monitoring.ts";

/** The lead with which a process passes its neighbour: percentage points when both are active, bytes when idle. */
const PROCESS_CPU_REORDER_MARGIN = 1;
const PROCESS_MEMORY_REORDER_MARGIN = 16 * 1024 * 1024;

const COMPARED_FIELDS = [
  "pid",
  "cpu",
  "mem",
  "memBytes",
  "command",
  "name",
  "user",
  "state",
  "ppid",
  "startTicks",
  "vszKb",
  "exePath",
] as const;

/** The incoming processes in their previous order; one moves up only where it clearly leads. */
export function stabilizeTopProcesses(previous: readonly TopProcess[], incoming: readonly TopProcess[]): TopProcess[] {
  const incomingByPid = new Map(incoming.map((process) => [process.pid, process]));
  const previousPids = new Set(previous.map(({ pid }) => pid));
  const kept = previous.flatMap(({ pid }) => incomingByPid.get(pid) ?? []);
  const newcomers = incoming.filter(({ pid }) => !previousPids.has(pid)).sort(compareProcessPriority);
  const ordered: TopProcess[] = [];
  for (const process of [...kept, ...newcomers]) {
    const place = ordered.findLastIndex((above) => !shouldMoveBefore(process, above)) + 1;
    ordered.splice(place, 0, process);
  }
  return ordered;
}

export function processesEqual(one: readonly TopProcess[], other: readonly TopProcess[]): boolean {
  if (one === other) return true;
  if (one.length !== other.length) return false;
  return one.every((process, index) => COMPARED_FIELDS.every((field) => process[field] === other[index]?.[field]));
}

const processCpu = ({ cpu }: TopProcess): number => (Number.isFinite(Number(cpu)) ? Number(cpu) : 0);
const isActiveProcess = (process: TopProcess): boolean => processCpu(process) > 0 && process.memBytes > 0;

function compareProcessPriority(one: TopProcess, other: TopProcess): number {
  const isActive = isActiveProcess(one);
  if (isActive !== isActiveProcess(other)) return isActive ? -1 : 1;
  return (isActive && processCpu(other) - processCpu(one)) || other.memBytes - one.memBytes;
}

function shouldMoveBefore(candidate: TopProcess, incumbent: TopProcess): boolean {
  const isActive = isActiveProcess(candidate);
  if (isActive !== isActiveProcess(incumbent)) return isActive;
  return isActive
    ? processCpu(candidate) >= processCpu(incumbent) + PROCESS_CPU_REORDER_MARGIN
    : candidate.memBytes >= incumbent.memBytes + PROCESS_MEMORY_REORDER_MARGIN;
}
