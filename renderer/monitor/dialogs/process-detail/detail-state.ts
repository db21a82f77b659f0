import type { ProcessInfo } from "../../../state/process-info.ts";
import { integerOf } from "../remote-script.ts";
import { parseProcessDetailOutput } from "./detail-script.ts";

/** Half a second on most servers. Over a few ticks, as between two requests sent together, the share is noise. */
const MIN_TICKS_PER_CORE = 50;

interface CpuSample {
  processTicks: number;
  totalTicks: number;
}

export interface DetailState {
  process: ProcessInfo;
  isFetched: boolean;
  /** The last output told nothing; the figures are older. */
  isUnavailable: boolean;
  isGone: boolean;
  degradedFields: ("User" | "Start")[];
  cpuSample?: CpuSample;
}

export function initialDetailState(process: ProcessInfo): DetailState {
  return { process, isFetched: false, isUnavailable: false, isGone: false, degradedFields: [] };
}

/** The pid stays the one that was asked for, whatever the output says: it is the one that a kill goes to. */
export function applyDetailOutput(state: DetailState, output: string): DetailState {
  const values = parseProcessDetailOutput(output);
  if (values.get("ERROR")) return { ...state, isFetched: true, isGone: true };
  if (!values.get("PID")) return { ...state, isUnavailable: true };

  const before = state.process;
  const startTicks = integerOf(values.get("START_TICKS"));
  // The pid belongs to another process now.
  if (startTicks !== (before.startTicks ?? startTicks)) return { ...state, isFetched: true, isGone: true };
  const { cpu, cpuSample } = measureCpu(state, values);
  const memory = Number.parseFloat(values.get("MEM_PCT") ?? "");
  return {
    ...state,
    isFetched: true,
    isUnavailable: false,
    degradedFields: (["User", "Start"] as const).filter((field) => values.has(`${field.toUpperCase()}_FALLBACK`)),
    cpuSample,
    process: {
      pid: before.pid,
      ppid: integerOf(values.get("PPID")),
      startTicks,
      user: values.get("USER") || before.user,
      cpu,
      memory: Number.isNaN(memory) ? before.memory : memory,
      vsz: integerOf(values.get("VSZ")),
      rss: integerOf(values.get("RSS")),
      status: values.get("STATE") || before.status,
      startTime: values.get("START") ?? "",
      name: values.get("NAME") || before.name,
      command: values.get("CMDLINE") || before.command,
      exePath: values.get("EXE") || before.exePath,
    },
  };
}

function measureCpu({ process: { cpu }, cpuSample: previous }: DetailState, values: Map<string, string>) {
  const numberOf = (key: string) => Number.parseInt(values.get(key) ?? "", 10);
  const cpuSample = { processTicks: numberOf("PROC_TICKS"), totalTicks: numberOf("CPU_TOTAL") };
  if (Number.isNaN(cpuSample.processTicks + cpuSample.totalTicks)) return { cpu, cpuSample: previous };
  if (!previous) return { cpu, cpuSample };

  const cores = Math.max(1, numberOf("CPU_CORES") || 1);
  const used = cpuSample.processTicks - previous.processTicks;
  const elapsed = cpuSample.totalTicks - previous.totalTicks;
  if (used < 0 || elapsed < 0) return { cpu, cpuSample };
  if (elapsed < MIN_TICKS_PER_CORE * cores) return { cpu, cpuSample: previous };
  return { cpu: Math.min(1, used / elapsed) * cores * 100, cpuSample };
}
