import type { TopProcess } from "../../../../bridge/records/monitoring.ts";
import type { ProcessInfo } from "../../../state/process-info.ts";
import { integerOf } from "../remote-script.ts";
import { type SortOrder, sortRows } from "../sort-order.ts";

const KIB_PER_GIB = 1024 * 1024;
const MAX_PATH_LENGTH = 40;
const CUT_MARK = "...";

export type ProcessSortField = "pid" | "user" | "memory" | "cpu";
/** "smart" puts the busy processes first, and leaves the idle ones in the order of their pids. */
export type ProcessSort = SortOrder<ProcessSortField> | "smart";

export function monitorSnapshotToProcessInfo(list: readonly TopProcess[] = [], memoryTotalBytes = 0): ProcessInfo[] {
  return list.map(
    ({ pid, ppid, startTicks, user, cpu, memBytes, vszKb: virtualBytes, state, name, command, exePath }) => ({
      pid: integerOf(pid),
      ppid,
      startTicks,
      user: user || "-",
      cpu: Number.parseFloat(cpu),
      memory: memoryTotalBytes > 0 ? Math.min(100, (memBytes / memoryTotalBytes) * 100) : 0,
      rss: Math.round(memBytes / 1024),
      vsz: Math.round(virtualBytes / 1024),
      status: state || "-",
      name,
      command,
      exePath,
    }),
  );
}

export function filterProcesses(rows: readonly ProcessInfo[], filter: string): ProcessInfo[] {
  const wanted = filter.toLowerCase();
  return rows.filter(({ name, command, pid }) =>
    [name, command, String(pid)].some((text) => text.toLowerCase().includes(wanted)),
  );
}

export function sortProcesses(rows: readonly ProcessInfo[], sort: ProcessSort): ProcessInfo[] {
  if (sort !== "smart") return sortRows(rows, sort);
  const { active = [], idle = [] } = Object.groupBy(rows, ({ cpu, memory }) =>
    cpu > 0 && memory > 0 ? "active" : "idle",
  );
  return [...active.sort((one, other) => other.cpu - one.cpu), ...idle.sort((one, other) => one.pid - other.pid)];
}

/** Clicks on one header go round: descending, ascending, smart. */
export function nextProcessSort(sort: ProcessSort, field: ProcessSortField): ProcessSort {
  if (sort === "smart" || sort.field !== field) return { field, direction: "descending" };
  return sort.direction === "descending" ? { field, direction: "ascending" } : "smart";
}

export function formatMemory(kib: number): string {
  if (!kib) return "-";
  return kib >= KIB_PER_GIB ? `${(kib / KIB_PER_GIB).toFixed(1)}G` : `${(kib / 1024).toFixed(1)}M`;
}

export function shortPath(path?: string): string {
  if (!path) return "-";
  return path.length <= MAX_PATH_LENGTH ? path : CUT_MARK + path.slice(CUT_MARK.length - MAX_PATH_LENGTH);
}
