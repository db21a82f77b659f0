import { useState } from "react";
import { Button } from "../../../kit/button.tsx";
import { formatTime } from "../../../kit/format.ts";
import { useConnectedSessionId } from "../../../remote-fs/active-session.ts";
import type { DialogProps } from "../../../state/open-dialog.ts";
import { joinNames, useText } from "../../../texts/index.ts";
import { useMonitorStore } from "../../monitor-store.ts";
import { MonitorDialog, NotConnected, Placeholder, RefreshButton, RetryBanner } from "../controls.tsx";
import { CpuPanel } from "./cpu-panel.tsx";
import { DiskPanel, GpuPanel, NetworkPanel } from "./device-panels.tsx";
import { FactsPanel } from "./facts-panel.tsx";
import { MemoryPanel } from "./memory-panel.tsx";
import { useIsMonitorCpuUsable, useOwnCpuFigures } from "./use-cpu-figures.ts";
import { useSystemInfo } from "./use-system-info.ts";
import { advanceCoreHistory, EMPTY_CORE_HISTORY, getSystemInfoViewState } from "./view-state.ts";
import "./system-info.css";

/** The fuller picture of the server in the active tab. */
export function SystemInfoDialog({ onClose }: DialogProps) {
  const t = useText();
  const sessionId = useConnectedSessionId();
  const info = useSystemInfo(sessionId);
  const { facts, live, updatedAt, failedSections, reasons, hasFailed, isLoading, refresh } = info;
  const record = useMonitorStore(({ monitorData }) => monitorData.get(sessionId ?? ""));
  const isMonitorCpuUsable = useIsMonitorCpuUsable(record?.cpu);
  const ownCpu = useOwnCpuFigures(sessionId, !isMonitorCpuUsable);
  const { cpu, memory } = getSystemInfoViewState({ facts, live, record, isMonitorCpuUsable, ownCpu });

  const [lastHistory, setHistory] = useState(EMPTY_CORE_HISTORY);
  const history = advanceCoreHistory(lastHistory, sessionId, record?.cpu.timestamp ?? 0, cpu.cores);
  if (history !== lastHistory) setHistory(history);

  const sections = joinNames(failedSections.map((section) => t(`systemInfoExt.sections.${section}`)));
  function warningText() {
    if (!sections) return hasFailed && t("systemInfoExt.partialFailure");
    if (reasons.length === 0) return t("systemInfoExt.partialFailureSections", { sections });
    return t("systemInfoExt.failedSections", { sections, error: reasons.join("; ") });
  }
  const warning = warningText();
  const gpus = record?.gpu?.devices ?? [];

  return (
    <MonitorDialog
      sessionId={sessionId}
      title={t("systemInfo.title")}
      titleMeta={
        facts && (
          <span className="system-info__name system-info__quiet" data-tooltip={facts.hostname}>
            {facts.hostname}
          </span>
        )
      }
      className="system-info"
      onClose={onClose}
      headerActions={
        <RefreshButton loading={isLoading} disabled={!sessionId} onClick={refresh}>
          {t(isLoading ? "systemInfo.loading" : "systemInfo.refresh")}
        </RefreshButton>
      }
      footer={
        <>
          {/* Of all but CPU and memory, which go on by themselves. */}
          <span className="is-start monitor-dialog__notes">
            {updatedAt && t("networkMonitor.lastUpdated", { time: formatTime(updatedAt) })}
          </span>
          <Button variant="secondary" onClick={onClose} data-dialog-initial-focus>
            {t("systemInfo.close")}
          </Button>
        </>
      }
    >
      {warning && (
        <RetryBanner text={warning} loading={isLoading} onClick={refresh}>
          {t("systemInfo.refresh")}
        </RetryBanner>
      )}
      {!sessionId && <NotConnected />}
      {sessionId && isLoading && !facts && <Placeholder isBusy>{t("systemInfo.fetchingSystemInfo")}</Placeholder>}
      {sessionId && (facts || !isLoading) && (
        <div className="system-info__panels">
          {facts && <FactsPanel facts={facts} />}
          <CpuPanel cpu={cpu} threadCount={facts?.cpuCores} live={live} history={history} />
          <MemoryPanel memory={memory} live={live} memTop5={info.memTop5} totalMemBytes={facts?.totalMemBytes} />
          <DiskPanel disks={info.disks} />
          <NetworkPanel interfaces={live?.netIfaces} />
          {gpus.length > 0 && <GpuPanel devices={gpus} />}
        </div>
      )}
    </MonitorDialog>
  );
}
