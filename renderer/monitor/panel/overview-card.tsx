import { memo } from "react";
import type { MonitorData } from "../../../bridge/records/monitoring.ts";
import { type Translate, useText } from "../../texts/index.ts";
import {
  CPU_DANGER_THRESHOLD,
  CPU_WARNING_THRESHOLD,
  cpuUsageColor,
  cpuUsageToThreads,
  totalThreadsOf,
} from "../cpu-figures.ts";
import { type MonitorPanelState, resolveOverviewEmpty } from "../panel-state.ts";
import { Card, EmptyText } from "./card.tsx";
import { GpuRows } from "./gpu-rows.tsx";
import { HostRow } from "./host-row.tsx";
import { formatUsedOfTotal, UsageRow, wholePercentOf } from "./usage-row.tsx";
import { useHealthOverviewSnapshot } from "./use-health-overview.ts";

const CPU_MARKS = [CPU_WARNING_THRESHOLD / 100, CPU_DANGER_THRESHOLD / 100];

interface OverviewCardProps {
  sessionId: string;
  host: string;
  record?: MonitorData;
  state: MonitorPanelState;
}

export const OverviewCard = memo(function OverviewCard({ sessionId, host, record, state }: OverviewCardProps) {
  const t = useText();
  const sample = useHealthOverviewSnapshot(sessionId, record);
  const emptyUnless = (isKnown: boolean) => <EmptyText state={resolveOverviewEmpty(state, isKnown)} />;
  const empty = emptyUnless(sample !== undefined);
  const threads = totalThreadsOf(record?.cpu.cores);
  const { cpu, memory } = sample ?? {};
  const swap = memory?.swapTotal ? memory : undefined;
  const swapPercent = swap && wholePercentOf(swap.swapUsed, swap.swapTotal);
  const busyThreads = cpu && { used: cpuUsageToThreads(cpu.usage, threads), count: threads };
  return (
    <Card
      dialog="system-info"
      className="monitor-overview"
      label={t("monitor.openSystemInfo")}
      tooltip={t("monitor.doubleClickSystemInfo")}
    >
      <div className="monitor-overview__group">
        <HostRow host={host} />
        <div className="monitor-row">
          <span className="monitor-row__label">{t("monitor.running")}</span>
          <span>{formatUptime(record?.uptime ?? 0, t)}</span>
        </div>
        <div className="monitor-row" data-tooltip={t("monitor.loadTooltip")}>
          <span className="monitor-row__label">{t("monitor.load")}</span>
          <span>{record?.cpu.timestamp ? formatLoad(record.load) : "- - -"}</span>
        </div>
      </div>
      {/* The needles must not glide from one server's figures to the next one's. */}
      <div className="monitor-overview__group">
        <UsageRow
          key={`cpu ${sessionId}`}
          label="CPU"
          percent={cpu?.usage}
          tone={cpuUsageColor(cpu?.usage ?? 0)}
          marks={CPU_MARKS}
          detail={busyThreads && threads > 0 ? t("monitor.threadUsage", busyThreads) : undefined}
        >
          {cpu ? `${cpu.usage}%` : emptyUnless(false)}
        </UsageRow>
        <UsageRow
          key={`memory ${sessionId}`}
          label={t("monitor.memory")}
          percent={memory?.usagePercent}
          tone="orange"
          detail={memory && formatUsedOfTotal(memory.used, memory.total)}
        >
          {memory ? `${memory.usagePercent}%` : empty}
        </UsageRow>
        <UsageRow
          key={`swap ${sessionId}`}
          label="Swap"
          percent={swapPercent}
          tone="orange"
          detail={swap && formatUsedOfTotal(swap.swapUsed, swap.swapTotal)}
        >
          {swap ? `${swapPercent}%` : empty}
        </UsageRow>
        <GpuRows devices={record?.gpu?.devices} />
      </div>
    </Card>
  );
});

const formatLoad = ({ load1, load5, load15 }: MonitorData["load"]): string =>
  [load1, load5, load15].map((load) => load.toFixed(2)).join(" ");

function formatUptime(seconds: number, t: Translate): string {
  if (seconds <= 0) return "-";
  const days = Math.floor(seconds / 86_400);
  const hours = Math.floor((seconds % 86_400) / 3600);
  const minutes = Math.floor((seconds % 3600) / 60);
  if (days > 0) return t("monitor.uptimeDays", { days, hours, minutes });
  return hours > 0 ? t("monitor.uptimeHours", { hours, minutes }) : t("monitor.uptimeMinutes", { minutes });
}
