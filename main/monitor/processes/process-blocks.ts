import type { TopProcess } from "../../../bridge/records/monitoring.ts";
import { fieldsOf, numberOrZero } from "../fields.ts";
import { formatTopMem } from "../formats.ts";
import { indexOfMarker, withoutLeadingLineBreaks } from "../markers.ts";
import { PROC_TOP_LIMIT } from "./process-script.ts";

const PROC_BEGIN = "---PROC_BEGIN---";
const PROC_END = "---PROC_END---";
/** A control character, because paths may contain spaces. */
const PROC_FIELD_SEP = "\x1f";
const UNKNOWN_CPU = "-";
/**
 * Total and per-process CPU times are not read at the same instant, so a busy process may seem to use slightly more
 * than all CPUs together.
 */
const MAX_CPU_OVERSHOOT = 1.05;

/** Extracts the complete blocks from a channel's output, and drops the text between them. */
export function extractProcessBlocks(buffer: string): { blocks: string[]; rest: string } {
  const blocks: string[] = [];
  let rest = buffer;
  for (let end = indexOfMarker(rest, PROC_END); end >= 0; end = indexOfMarker(rest, PROC_END)) {
    const before = rest.slice(0, end);
    const begin = indexOfMarker(before, PROC_BEGIN);
    if (begin >= 0) blocks.push(before.slice(begin + PROC_BEGIN.length));
    rest = withoutLeadingLineBreaks(rest.slice(end + PROC_END.length));
  }
  return { blocks, rest };
}

/** Parses the rows of a block and keeps their order. Malformed rows are skipped. */
export function parseProcessOutput(block: string, maxCpuPercent: number): TopProcess[] {
  const lines = block.replaceAll("\r", "").split("\n");
  return lines.flatMap((line) => parseRow(line.trim(), maxCpuPercent) ?? []).slice(0, PROC_TOP_LIMIT);
}

function parseRow(line: string, maxCpuPercent: number): TopProcess | undefined {
  const fields = line.includes(PROC_FIELD_SEP) ? line.split(PROC_FIELD_SEP) : fieldsOf(line);
  const [pid = "", user, exePath, cpuField = "", startTicks, rssField = "", vsize, state, ppid, ...nameParts] = fields;
  const cpu = Number.parseFloat(cpuField);
  const isPlausible = cpuField === UNKNOWN_CPU || (cpu >= 0 && cpu <= maxCpuPercent * MAX_CPU_OVERSHOOT);
  const memBytes = Number.parseInt(rssField, 10) * 1024;
  if (nameParts.length === 0 || !/^\d+$/.test(pid) || !isPlausible || !(memBytes >= 0)) return undefined;
  const name = nameParts.join(" ");
  return {
    pid,
    cpu: cpuField === UNKNOWN_CPU ? UNKNOWN_CPU : Math.min(cpu, maxCpuPercent).toFixed(1),
    mem: formatTopMem(memBytes),
    memBytes,
    name,
    command: name,
    user: user || "-",
    state: state || "-",
    ppid: numberOrZero(ppid),
    startTicks: numberOrZero(startTicks),
    vszKb: numberOrZero(vsize),
    ...(exePath && exePath !== "-" && { exePath }),
  };
}

/** The number of all processes, listed or not. */
export function parseProcessTotal(block: string): number | undefined {
  return numberOrZero(/(?:^|\n)---PROC_TOTAL---\s+(\d+)/.exec(block)?.[1]) || undefined;
}
