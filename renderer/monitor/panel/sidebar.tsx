import { memo } from "react";
import { useShallow } from "zustand/shallow";
import { formatTime } from "../../kit/format.ts";
import { type ConnectionState, useConnectionStore } from "../../state/connection-store.ts";
import { sessionInFront } from "../../state/tabs.ts";
import { useText } from "../../texts/index.ts";
import { totalThreadsOf } from "../cpu-figures.ts";
import { EMPTY_HISTORY } from "../history.ts";
import { useMonitorStore } from "../monitor-store.ts";
import { resolveProcessListEmpty } from "../panel-state.ts";
import { useFigures } from "../use-figures.ts";
import { useMonitorState } from "../use-monitor-state.ts";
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
  const history = useFigures(({ sessionHistory }) => sessionHistory.get(sessionId) ?? EMPTY_HISTORY);
  // Not by `useFigures`, because a change must be shown at once.
  const selectedIface = useMonitorStore(
    (store) => (store.sessionHistory.get(sessionId) ?? EMPTY_HISTORY).selectedIface,
  );
  const { problem, state, stoppedAt } = useMonitorState(sessionId, connected);
  return (
    <section className="monitor-panel" aria-label={t("sidebar.monitorAria")}>
      {stoppedAt !== undefined && (
        <p key={sessionId} role="status" className="monitor-panel__banner">
          {t("monitor.staleBanner", { time: formatTime(stoppedAt) })}
        </p>
      )}
      <OverviewCard sessionId={sessionId} host={host} record={record} state={state} />
      <ProcessCard
        processes={history.topProcesses}
        threads={totalThreadsOf(record?.cpu.cores)}
        memoryTotal={record?.memory.total ?? 0}
        emptyState={resolveProcessListEmpty(state, history.topProcesses.length > 0, problem)}
      />
      <NetworkCard
        sessionId={sessionId}
        network={record?.network}
        bars={history.netBars}
        isCurrent={stoppedAt === undefined}
        selectedIface={selectedIface}
      />
      <DiskCard partitions={record?.disk.partitions} state={state} />
    </section>
  );
});

/** Returns an empty id and host when the tab in front has no session. */
function selectActiveSession(state: ConnectionState) {
  const sessionId = sessionInFront(state) ?? "";
  const session = state.sessions.get(sessionId);
  return { sessionId, host: session?.host ?? "", connected: session?.status === "connected" };
}
