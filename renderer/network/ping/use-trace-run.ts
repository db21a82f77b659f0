/*
 * Runs one trace at a time in the core and gathers the hops it reports. A start sets the ref that
 * marks a trace as running, and a stop, the core's done event or a failed start clears it. Hops
 * that arrive while it is empty are dropped. The subscriptions last as long as the component, and
 * its unmounting also stops the trace.
 */
import { useEffect, useRef, useState } from "react";
import type { TraceHop } from "../../../bridge/records/monitoring.ts";
import { errorMessage } from "../../state/error-message.ts";
import { notify } from "../../state/notify.ts";
import { logFailure } from "../../state/page-log.ts";
import { t } from "../../texts/index.ts";

interface RunningTrace {
  /** Stop can come before it; none when the start failed. */
  id: Promise<string | undefined>;
}

export type TraceRun = ReturnType<typeof useTraceRun>;

export function useTraceRun() {
  const [hops, setHops] = useState<readonly TraceHop[]>([]);
  const [isRunning, setRunning] = useState(false);
  const running = useRef<RunningTrace>(undefined);

  function start(host: string): void {
    if (running.current) return;
    setRunning(true);
    setHops([]);
    // The handler runs after the ref below has been set, since a promise never calls back at once.
    // It stops just its own trace, because another may have been started by then. The undefined it
    // returns tells the stop that the core has nothing to end.
    const id: RunningTrace["id"] = window.zyravik.system.localTraceStart(host).catch((error) => {
      notify("error", t("pingMonitor.traceFailed", { message: errorMessage(error) }));
      if (running.current?.id === id) stop();
      return undefined;
    });
    running.current = { id };
  }

  function stop(): void {
    stopInCore(running);
    setRunning(false);
  }

  useEffect(() => {
    const { system } = window.zyravik;
    const subscriptions = [
      system.localTraceOnData((hop) => {
        // The first report of a hop wins, which also keeps the row keys unique.
        if (running.current) setHops((listed) => (listed.some((it) => it.hop === hop.hop) ? listed : [...listed, hop]));
      }),
      system.localTraceOnDone((hasHops, reason) => {
        if (running.current && !hasHops) {
          const message = reason && t("pingMonitor.traceFailed", { message: reason });
          notify("error", message || t("pingMonitor.traceFailedNoTraceroute"));
        }
        // The trace has ended by itself, so the core needs no stop request.
        running.current = undefined;
        setRunning(false);
      }),
    ];
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
      stopInCore(running);
    };
  }, []);
  return { hops, isRunning, start, stop };
}

/**
 * Waits for the id, so a stop pressed before the core has answered the start still reaches the
 * trace. The ref is cleared at once, without that wait, and a new trace can start right away.
 */
function stopInCore(running: { current: RunningTrace | undefined }): void {
  running.current?.id
    .then((traceId) => (traceId ? window.zyravik.system.localTraceStop(traceId) : undefined))
    .catch((error) => logFailure("trace", error));
  running.current = undefined;
}
