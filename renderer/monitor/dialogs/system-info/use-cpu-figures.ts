import { useEffect, useReducer, useRef, useState } from "react";
import type { MonitorData } from "../../../../bridge/records/monitoring.ts";
import { setVisibleInterval } from "../../../kit/visible-interval.ts";
import { isSampleStale } from "../../staleness.ts";
import { startPolling } from "../polling.ts";
import { runRemoteScript } from "../remote-script.ts";
import { CPU_COUNTERS_COMMAND } from "./commands.ts";
import { type CpuCounters, cpuUsageBetween, type OwnCpuFigures, parseCpuCounters } from "./cpu-counters.ts";

const MONITOR_CPU_STALE_MS = 3000;
const CLOCK_TICK_MS = 1000;
const SAMPLER_PAUSE_MS = 1000;
const NO_FIGURES: OwnCpuFigures = { cores: [] };

/** Whether the monitor's CPU figures are fresh, checked again every second. */
export function useIsMonitorCpuUsable(cpu: MonitorData["cpu"] | undefined): boolean {
  const [, tick] = useReducer((count: number) => count + 1, 0);
  useEffect(() => setVisibleInterval(tick, CLOCK_TICK_MS), []);
  return cpu !== undefined && cpu.sampleWindowMs > 0 && !isSampleStale(cpu.timestamp, Date.now(), MONITOR_CPU_STALE_MS);
}

/** Samples the server's counters while `isNeeded`. The last sample and its figures outlast a pause. */
export function useOwnCpuFigures(sessionId: string | undefined, isNeeded: boolean): OwnCpuFigures {
  const [figures, setFigures] = useState(NO_FIGURES);
  const lastSample = useRef<CpuCounters>(undefined);

  useEffect(() => {
    if (!sessionId) return;
    return () => {
      lastSample.current = undefined;
      setFigures(NO_FIGURES);
    };
  }, [sessionId]);

  useEffect(() => {
    if (!sessionId || !isNeeded) return;
    const takeSample = async (signal: AbortSignal) => {
      // After a failure the figures keep their last values, and the next sample follows in a second.
      const sample = parseCpuCounters(await runRemoteScript(sessionId, CPU_COUNTERS_COMMAND).catch(() => ""));
      if (signal.aborted || !sample) return;
      if (lastSample.current) {
        const { usage, cores } = cpuUsageBetween(lastSample.current, sample);
        setFigures((last) => ({ usage: usage ?? last.usage, cores: cores.length > 0 ? cores : last.cores }));
      }
      lastSample.current = sample;
    };
    return startPolling(takeSample, () => SAMPLER_PAUSE_MS).stop;
  }, [sessionId, isNeeded]);

  return figures;
}
