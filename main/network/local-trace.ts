import { type ChildProcess, spawn } from "node:child_process";
import { getIpFamily } from "../../bridge/hosts.ts";
import type { TraceHop } from "../../bridge/records/monitoring.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { readableEnvironment, requireHost } from "./local-programs.ts";
import { parseTraceLine, parseTracepathLine } from "./trace-lines.ts";

const TRACE_TIMEOUT_MS = 60_000;
const MAX_REASON_LENGTH = 300;

interface TraceCommand {
  program: string;
  args: string[];
  parseLine(line: string): TraceHop | null;
}

const activeTraces = new Map<string, ChildProcess>();

/** If no hop was found, `reason` may contain the error message of the traceroute program. */
type OnDone = (hasHops: boolean, reason?: string) => void;

/** Traces the route to a host with the system's own program, and reports each hop as soon as it is printed. */
export function localTraceStreaming(
  host: string,
  maxHops: number,
  onHop: (hop: TraceHop) => void,
  onDone: OnDone,
): string {
  const traceId = `trace_${Date.now()}_${Math.random().toString(36).slice(2, 8).padEnd(6, "0")}`;
  runFirstThatWorks(traceId, traceCommands(requireHost(host), `${maxHops}`), onHop, onDone);
  return traceId;
}

export function cancelTrace(traceId: string): void {
  const child = activeTraces.get(traceId);
  activeTraces.delete(traceId);
  // A program that could not be started has no process id, and kill() would then signal our own process group.
  if (child?.pid) child.kill();
}

/** The traceroute commands of this system, in the order in which they are tried. */
function traceCommands(host: string, maxHops: string): TraceCommand[] {
  const isIpv6 = getIpFamily(host) === 6;
  const family = isIpv6 ? ["-6"] : [];
  const options = ["-m", maxHops, "-w", "2", "-n", host];
  if (process.platform === "win32") {
    const args = [...family, "-d", "-h", maxHops, "-w", "1000", host];
    return [{ program: "tracert.exe", args, parseLine: parseTraceLine }];
  }
  if (process.platform === "darwin") {
    return [{ program: isIpv6 ? "traceroute6" : "traceroute", args: options, parseLine: parseTraceLine }];
  }
  return [
    { program: "traceroute", args: [...family, ...options], parseLine: parseTraceLine },
    { program: "tracepath", args: [...family, "-n", "-m", maxHops, host], parseLine: parseTracepathLine },
    // The traceroute of GNU inetutils never resolves names, and rejects "-n".
    { program: "traceroute", args: ["-m", maxHops, "-w", "2", host], parseLine: parseTraceLine },
  ];
}

function runFirstThatWorks(
  traceId: string,
  [command, ...fallbacks]: TraceCommand[],
  onHop: (hop: TraceHop) => void,
  onDone: OnDone,
  reason?: string,
): void {
  if (!command) {
    onDone(false, reason);
    return;
  }
  const child = spawn(command.program, command.args, {
    stdio: ["ignore", "pipe", "pipe"],
    windowsHide: true,
    env: readableEnvironment(),
  });
  activeTraces.set(traceId, child);
  const timer = setTimeout(() => cancelTrace(traceId), TRACE_TIMEOUT_MS);

  let hasHops = false;
  let unfinishedLine = "";
  const read = (text: string) => {
    const lines = (unfinishedLine + text).split("\n");
    unfinishedLine = lines.pop() ?? "";
    for (const hop of lines.map(command.parseLine)) {
      if (!hop) continue;
      hasHops = true;
      onHop(hop);
    }
  };
  let complaint = "";
  child.stdout?.setEncoding("utf8").on("data", read);
  child.stderr?.setEncoding("utf8").on("data", (text: string) => {
    complaint = (complaint + text).slice(0, MAX_REASON_LENGTH);
  });

  child.on("error", (error) => debugLog("trace", `${command.program}: ${messageOf(error)}`));
  child.on("close", (code) => {
    clearTimeout(timer);
    const isCancelled = !activeTraces.delete(traceId);
    read("\n");
    if (code === 0 || hasHops || isCancelled) onDone(hasHops);
    else runFirstThatWorks(traceId, fallbacks, onHop, onDone, complaint.trim().split("\n")[0] || reason);
  });
}
