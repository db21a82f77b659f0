/*
 * Sends up to twenty pings one after another and collects a sample for each. State drives the
 * display, while a ref holds the current run for the code that goes on after an await.
 */
import { useEffect, useRef, useState } from "react";
import { notify } from "../../state/notify.ts";
import { t } from "../../texts/index.ts";
import { pingOnce } from "../ping-once.ts";
import { isPingSuccess, type PingSample } from "./samples.ts";

const PROBE_COUNT = 20;
/**
 * Follows the last probe too, so a full run takes at least 20 seconds.
 */
const PROBE_PAUSE_MS = 1000;

export type PingRun = ReturnType<typeof usePingRun>;

/** A series of single pings to `host`. Stopping it keeps its samples, and that of a probe in flight is still added. */
export function usePingRun() {
  const [samples, setSamples] = useState<readonly PingSample[]>([]);
  const [host, setHost] = useState("");
  const [isRunning, setRunning] = useState(false);
  // Each run gets its own object here. That lets a loop still waiting for a reply notice that a
  // newer run has replaced it.
  const latest = useRef({ isStopped: true });

  async function start(host: string): Promise<void> {
    if (!latest.current.isStopped) return;
    const run = { isStopped: false };
    latest.current = run;
    setRunning(true);
    setHost(host);
    setSamples([]);
    for (let seq = 1; seq <= PROBE_COUNT && !run.isStopped; seq++) {
      const reply = await pingOnce(host);
      // After a stop and a new start, the old reply must not land among the new samples.
      if (latest.current !== run) return;
      // Without the program the next probes would fail alike, so one notice ends the run.
      if (reply.missingProgram) {
        notify("error", t("pingMonitor.programMissing", { program: reply.missingProgram }));
        break;
      }
      const { latency, ttl } = isPingSuccess(reply) ? reply : { latency: 0, ttl: 0 };
      setSamples((earlier) => [...earlier, { seq, latency, ttl, failure: reply.failure }]);
      await new Promise((resolve) => setTimeout(resolve, PROBE_PAUSE_MS));
    }
    // A run that has been replaced must not stop its successor.
    if (latest.current === run) stop();
  }

  function stop(): void {
    latest.current.isStopped = true;
    setRunning(false);
  }

  useEffect(
    () => () => {
      latest.current.isStopped = true;
    },
    [],
  );
  return { host, samples, isRunning, start, stop };
}
