import { memo, useEffect, useState } from "react";
import { useShallow } from "zustand/shallow";
import { formatTime } from "../../kit/format.ts";
import { type ConnectionState, useConnectionStore } from "../../state/connection-store.ts";
import { sessionInFront } from "../../state/tabs.ts";
import { useText } from "../../texts/index.ts";
import { totalThreadsOf } from "../cpu-figures.ts";
import { EMPTY_HISTORY } from "../history.ts";
import { useMonitorStore } from "../monitor-store.ts";
import {
  isMovingOrSettling,
  isProcessChannelProblem,
  resolveMonitorEmptyState,
  resolveMonitorPanelState,
} from "../panel-state.ts";
import { useFigures } from "../use-figures.ts";
import { isWindowMoving } from "../window-moving.ts";
import { DiskCard } from "./disk-card.tsx";
import { NetworkCard } from "./network-card.tsx";
import { OverviewCard } from "./overview-card.tsx";
import { ProcessCard } from "./process-card.tsx";
import "./panel.css";

/** The figures of the server in the active tab. The network bar of each second draws it again, even without figures. */
export const Sidebar = memo(function Sidebar() {
  const t = useText();
  const { sessionId, host, connected } = useConnectionStore(useShallow(selectActiveSession));
  const record = useFigures(({ monitorData }) => monitorData.get(sessionId));
  const lastFrameAt = useFigures((store) => store.lastFrameAt.get(sessionId));
  const history = useFigures(({ sessionHistory }) => sessionHistory.get(sessionId) ?? EMPTY_HISTORY);
  // Not by `useFigures`, because a change of these must be shown at once.
  const problem = useMonitorStore(({ channelProblem }) => channelProblem.get(sessionId));
  const selectedIface = useMonitorStore(
    (store) => (store.sessionHistory.get(sessionId) ?? EMPTY_HISTORY).selectedIface,
  );
  const lastWindowMoveEndAt = useMonitorStore((store) => store.lastWindowMoveEndAt);

  const shownAt = useShownAt(sessionId);
  const now = Date.now();
  const input = { connected, problem, lastFrameAt, lastWindowMoveEndAt, shownAt, windowMoving: isWindowMoving(), now };
  const state = resolveMonitorPanelState(input);
  const hasProcesses = history.topProcesses.length > 0;
  return (
    <section className="monitor-panel" aria-label={t("sidebar.monitorAria")}>
      {state === "failed" && lastFrameAt !== undefined && !isMovingOrSettling(input) && (
        <p key={sessionId} role="status" className="monitor-panel__banner">
          {t("monitor.staleBanner", { time: formatTime(lastFrameAt) })}
        </p>
      )}
      <OverviewCard sessionId={sessionId} host={host} record={record} state={state} />
      <ProcessCard
        processes={history.topProcesses}
        hasLoads={history.hasProcessLoads === true}
        threads={totalThreadsOf(record?.cpu.cores)}
        memoryTotal={record?.memory.total ?? 0}
        emptyState={resolveMonitorEmptyState(state, hasProcesses, isProcessChannelProblem(problem))}
      />
      <NetworkCard
        sessionId={sessionId}
        network={record?.network}
        bars={history.netBars}
        selectedIface={selectedIface}
      />
      <DiskCard partitions={record?.disk.partitions} state={state} />
    </section>
  );
});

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

/** Without a session in front, id and host are empty. */
function selectActiveSession(state: ConnectionState) {
  const sessionId = sessionInFront(state) ?? "";
  const session = state.sessions.get(sessionId);
  return { sessionId, host: session?.host ?? "", connected: session?.status === "connected" };
}
