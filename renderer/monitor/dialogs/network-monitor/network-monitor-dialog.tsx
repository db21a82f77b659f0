import { useEffect, useMemo, useRef, useState } from "react";
import { Button } from "../../../kit/button.tsx";
import { formatTime } from "../../../kit/format.ts";
import { useConfirm } from "../../../kit/question/use-confirm.tsx";
import { SegmentedControl } from "../../../kit/segmented-control.tsx";
import { TextInput } from "../../../kit/text-input.tsx";
import { useConnectedSessionId } from "../../../remote-fs/active-session.ts";
import type { DialogProps } from "../../../state/open-dialog.ts";
import { useText } from "../../../texts/index.ts";
import { MonitorDialog, NotConnected, RefreshButton, RetryBanner } from "../controls.tsx";
import type { Polling } from "../polling.ts";
import { ProcessRanking } from "./process-ranking.tsx";
import {
  countStates,
  filterSockets,
  fmtRate,
  type NetworkConnStats,
  rankProcesses,
  sumRates,
} from "./socket-figures.ts";
import { NO_SOCKETS, pollSockets, type SocketsState } from "./socket-poller.ts";
import { type SocketOrder, SocketTable } from "./socket-table.tsx";
import "./network-monitor.css";

/** The sockets of the server in the active tab, and the processes with the most traffic. */
export function NetworkMonitorDialog({ onClose }: DialogProps) {
  const t = useText();
  const sessionId = useConnectedSessionId();
  const { sockets, refresh } = useSockets(sessionId);
  const { confirm, dialog: question } = useConfirm();
  const [tab, setTab] = useState<"connections" | "processes">("connections");
  const [filter, setFilter] = useState("");
  const [order, setOrder] = useState<SocketOrder>({ field: "localPort", direction: "descending" });
  const { rows, isLoading } = sockets;
  const hasData = sockets.updatedAt !== undefined;
  /** What is counted in the first sockets alone is the least that there can be. */
  const figure = (value: string | number) => (hasData ? `${sockets.isTruncated ? "≥" : ""}${value}` : "-");
  const passed = useMemo(() => filterSockets(rows, filter), [rows, filter]);
  const [connStats, processNet, totals] = useMemo(
    () => [countStates(rows), rankProcesses(rows), sumRates(rows)] as const,
    [rows],
  );
  const refreshButton = { loading: isLoading, onClick: refresh, children: t("networkMonitor.refresh") };

  function failureText() {
    if (sockets.failure) return t("networkMonitor.sampleFailed", { error: sockets.failure });
    return t(`networkMonitor.${hasData ? "stalledHint" : "noSampleHint"}`);
  }

  function content() {
    if (!sessionId) return <NotConnected />;
    if (tab === "processes") return <ProcessRanking processes={processNet} />;
    return (
      <>
        <div className="network-monitor__filter">
          <TextInput
            placeholder={t("networkMonitor.filterPlaceholder")}
            aria-label={t("networkMonitor.filterPlaceholder")}
            spellCheck={false}
            value={filter}
            onChange={(event) => setFilter(event.target.value)}
            data-dialog-initial-focus
          />
          {hasData && <Summary shownCount={passed.length} stats={connStats} figure={figure} />}
        </div>
        <SocketTable
          key={sessionId}
          sessionId={sessionId}
          rows={sockets.sessionId === sessionId ? passed : []}
          isAwaitingRows={isLoading && rows.length === 0}
          hasData={hasData}
          order={order}
          onOrderChange={setOrder}
          confirm={confirm}
        />
      </>
    );
  }

  return (
    <>
      <MonitorDialog
        sessionId={sessionId}
        hasOldFigures={sockets.isStalled && hasData}
        title={t("networkMonitor.title")}
        className="monitor-dialog--list network-monitor"
        onClose={onClose}
        headerActions={
          <>
            <span className="network-monitor__totals">
              <span data-tone="green">↓ {figure(fmtRate(totals.rxRate))}</span> |{" "}
              <span data-tone="orange">↑ {figure(fmtRate(totals.txRate))}</span>
            </span>
            <RefreshButton {...refreshButton} disabled={!sessionId} />
          </>
        }
        subheader={
          <SegmentedControl<typeof tab>
            className="network-monitor__tabs"
            label={t("networkMonitor.title")}
            value={tab}
            onChange={setTab}
            options={[
              { value: "connections", label: t("networkMonitor.connectionsTab", { count: figure(connStats.total) }) },
              {
                value: "processes",
                label: t("networkMonitor.processesTab", { count: hasData ? processNet.length : "-" }),
              },
            ]}
          />
        }
        footer={
          <>
            <FooterNotes {...sockets} />
            <Button variant="secondary" onClick={onClose}>
              {t("networkMonitor.close")}
            </Button>
          </>
        }
      >
        {sessionId && sockets.isStalled && <RetryBanner {...refreshButton} text={failureText()} />}
        {content()}
      </MonitorDialog>
      {question}
    </>
  );
}

function useSockets(sessionId: string | undefined) {
  const [sockets, setSockets] = useState(NO_SOCKETS);
  const polling = useRef<Polling>(undefined);
  useEffect(() => {
    const update = (change: Partial<SocketsState>) => setSockets((state) => ({ ...state, ...change }));
    update({ isLoading: false, isStalled: false });
    if (!sessionId) return;
    setSockets((state) => (state.sessionId === sessionId ? state : { ...NO_SOCKETS, sessionId }));
    polling.current = pollSockets(sessionId, update);
    return polling.current.stop;
  }, [sessionId]);
  return { sockets, refresh: () => polling.current?.pollNow() };
}

interface SummaryProps {
  shownCount: number;
  stats: NetworkConnStats;
  figure(count: number): string;
}

function Summary({ shownCount, stats, figure }: SummaryProps) {
  const t = useText();
  const counts = [
    t("networkMonitor.statEstab", { count: figure(stats.estab) }),
    t("networkMonitor.statListen", { count: figure(stats.listen) }),
    t("networkMonitor.statTimeWait", { count: figure(stats.timeWait) }),
    t("networkMonitor.statCloseWait", { count: figure(stats.closeWait) }),
    t("networkMonitor.statOther", { count: figure(stats.other) }),
    t("networkMonitor.statUdp", { count: figure(stats.udp) }),
  ];
  return (
    <span className="monitor-dialog__notes" data-tooltip={t("networkMonitor.statsTooltip")}>
      {`${shownCount}/${figure(stats.total)} | ${counts.join(" · ")}`}
    </span>
  );
}

function FooterNotes({ rows, updatedAt, isTruncated }: SocketsState) {
  const t = useText();
  return (
    <div className="is-start monitor-dialog__notes">
      <span>{t("networkMonitor.autoRefresh")}</span>
      {updatedAt && <span>{t("networkMonitor.lastUpdated", { time: formatTime(updatedAt) })}</span>}
      {isTruncated && <span data-tone="orange">{t("networkMonitor.truncated", { count: rows.length })}</span>}
      {rows.length > 0 && !rows.some(({ pid }) => pid) && <span>{t("networkMonitor.noProcessInfoHint")}</span>}
    </div>
  );
}
