import { useEffect, useEffectEvent, useRef, useState } from "react";
import type { ProcessInfo } from "../../../state/process-info.ts";
import { runRemoteScript } from "../remote-script.ts";
import { buildProcessDetailScript, parseProcessDetailOutput } from "./detail-script.ts";
import { applyDetailOutput, initialDetailState } from "./detail-state.ts";
import { notifyDetailFailure, onProcessDetailSnapshot } from "./refresh-cycle.ts";

/** The figures of one process of one session, for as long as the component lives. */
export function useProcessDetail(sessionId: string, listed: ProcessInfo) {
  const { pid } = listed;
  const [detail, setDetail] = useState(() => initialDetailState(listed));
  const [isLoading, setIsLoading] = useState(false);
  const flags = useRef({ isOpen: false, isInFlight: false, hasNotified: false }).current;

  function apply(output: string): void {
    if (parseProcessDetailOutput(output).get("PID")) flags.hasNotified = false;
    setDetail((state) => applyDetailOutput(state, output));
  }

  async function fetchProcess(): Promise<void> {
    if (flags.isInFlight || !pid) return;
    flags.isInFlight = true;
    setIsLoading(true);
    try {
      apply(await runRemoteScript(sessionId, buildProcessDetailScript(pid)));
    } catch (error) {
      if (flags.isOpen && !flags.hasNotified) notifyDetailFailure(sessionId, pid, error);
      flags.hasNotified = true;
    }
    flags.isInFlight = false;
    setIsLoading(false);
    setDetail((state) => ({ ...state, isFetched: true }));
  }

  const follow = useEffectEvent(() => {
    flags.isOpen = true;
    void fetchProcess();
    const unsubscribe = onProcessDetailSnapshot((snapshot) => {
      if (snapshot.sessionId === sessionId && snapshot.pid === pid) apply(snapshot.output);
    });
    return () => {
      flags.isOpen = false;
      unsubscribe();
    };
  });
  useEffect(() => follow(), []);

  function retry(): void {
    setDetail((state) => ({ ...state, isUnavailable: false }));
    void fetchProcess();
  }
  return { ...detail, isLoading, refresh: () => void fetchProcess(), retry };
}
