import { useEffect, useState } from "react";
import { useMonitorStore } from "./monitor-store.ts";
import { figuresStoppedAt, type PanelStateInput, resolveMonitorPanelState } from "./panel-state.ts";
import { useFigures } from "./use-figures.ts";
import { isWindowMoving } from "./window-moving.ts";

/** Whether a session's monitor delivers. `stoppedAt` is the time of its last figures once these are old. */
export function useMonitorState(sessionId: string, connected: boolean) {
  const problem = useMonitorStore(({ channelProblem }) => channelProblem.get(sessionId));
  const lastWindowMoveEndAt = useMonitorStore((store) => store.lastWindowMoveEndAt);
  const shownAt = useShownAt(sessionId);
  const inputAt = (lastFrameAt: number | undefined): PanelStateInput => {
    return {
      connected,
      problem,
      lastFrameAt,
      lastWindowMoveEndAt,
      shownAt,
      windowMoving: isWindowMoving(),
      now: Date.now(),
    };
  };
  const state = useFigures(({ lastFrameAt }) => resolveMonitorPanelState(inputAt(lastFrameAt.get(sessionId))));
  const stoppedAt = useFigures(({ lastFrameAt }) => figuresStoppedAt(inputAt(lastFrameAt.get(sessionId))));
  return { problem, state, stoppedAt };
}

function useShownAt(sessionId: string): number {
  const [shown, setShown] = useState({ sessionId, at: Date.now() });
  useEffect(() => {
    const follow = () => !document.hidden && setShown((last) => ({ ...last, at: Date.now() }));
    document.addEventListener("visibilitychange", follow);
    return () => document.removeEventListener("visibilitychange", follow);
  }, []);
  if (shown.sessionId === sessionId) return shown.at;
  const now = { sessionId, at: Date.now() };
  setShown(now);
  return now.at;
}
