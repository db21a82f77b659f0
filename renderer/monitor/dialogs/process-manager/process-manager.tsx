import { useMemo, useState } from "react";
import { isProcessChannelProblem } from "../../../../bridge/records/monitoring.ts";
import { Button } from "../../../kit/button.tsx";
import { useConfirm } from "../../../kit/question/use-confirm.tsx";
import { TextInput } from "../../../kit/text-input.tsx";
import { useConnectedSessionId } from "../../../remote-fs/active-session.ts";
import type { DialogProps } from "../../../state/open-dialog.ts";
import { useText } from "../../../texts/index.ts";
import { useMonitorStore } from "../../monitor-store.ts";
import { MonitorDialog, NotConnected, Placeholder, RefreshButton } from "../controls.tsx";
import { OpenProcessDetail } from "../process-detail/process-detail-dialog.tsx";
import { useDetailRefreshCycle } from "../process-detail/refresh-cycle.ts";
import { filterProcesses, monitorSnapshotToProcessInfo, nextProcessSort, type ProcessSort } from "./process-rows.ts";
import { ProcessTable } from "./process-table.tsx";
import "./process-manager.css";

/** The processes that the monitor collects on the server of the active tab. */
export function ProcessManager({ onClose }: DialogProps) {
  const t = useText();
  const sessionId = useConnectedSessionId();
  const { processes, hasProcessSnapshot, processTotal = 0 } = useProcesses(sessionId);
  const { problem, isListOld, retryChannel } = useChannelProblem(sessionId);
  const { confirm, dialog: question } = useConfirm();
  const [filter, setFilter] = useState("");
  const [sort, setSort] = useState<ProcessSort>("smart");
  // An id in an old list may be another process by now, and must not be offered for a kill.
  const rows = useMemo(() => (isListOld ? [] : filterProcesses(processes, filter)), [processes, filter, isListOld]);
  useDetailRefreshCycle(sessionId);

  function placeholder() {
    if (!isListOld && processTotal > processes.length && processes.length > 0) {
      const counts = { shown: processes.length, total: processTotal };
      return <Placeholder>{t("processManager.noMatchAmongBusiest", counts)}</Placeholder>;
    }
    if (!isListOld && processes.length > 0) return <Placeholder>{t("processManager.noMatch")}</Placeholder>;
    if (problem) {
      const isRefused = problem === "process-open-failed";
      return (
        <Placeholder>
          {t(isRefused ? "processManager.channelRefused" : "processManager.channelUnavailable")}
          <RefreshButton onClick={retryChannel}>{t("processManager.refresh")}</RefreshButton>
        </Placeholder>
      );
    }
    if (!hasProcessSnapshot) return <Placeholder isBusy>{t("processManager.collecting")}</Placeholder>;
    return <Placeholder>{t("processManager.noProcessData")}</Placeholder>;
  }

  return (
    <>
      <MonitorDialog
        sessionId={sessionId}
        title={t("processManager.title")}
        className="monitor-dialog--list process-manager"
        onClose={onClose}
        headerActions={
          <>
            <TextInput
              className="process-manager__search"
              placeholder={t("processManager.searchProcess")}
              aria-label={t("processManager.searchProcess")}
              spellCheck={false}
              value={filter}
              onChange={(event) => setFilter(event.target.value)}
            />
            <RefreshButton
              iconOnly
              variant="ghost"
              size="standard"
              tooltip={t("processManager.refresh")}
              disabled={!sessionId}
              onClick={retryChannel}
            />
          </>
        }
        footer={
          <>
            <div className="is-start monitor-dialog__notes">
              <span>{t("processManager.processCount", { count: rows.length })}</span>
              {processTotal > processes.length && (
                <span>{t("processManager.truncated", { shown: processes.length, total: processTotal })}</span>
              )}
            </div>
            <Button variant="secondary" onClick={onClose}>
              {t("processManager.close")}
            </Button>
          </>
        }
      >
        {sessionId ? (
          <ProcessTable
            key={sessionId}
            sessionId={sessionId}
            rows={rows}
            filter={filter}
            sort={sort}
            onSort={(field) => setSort(nextProcessSort(sort, field))}
            confirm={confirm}
            placeholder={placeholder()}
          />
        ) : (
          <NotConnected />
        )}
      </MonitorDialog>
      <OpenProcessDetail />
      {question}
    </>
  );
}

function useProcesses(sessionId = "") {
  const list = useMonitorStore((store) => store.getSessionHistory(sessionId).rawTopProcesses);
  const hasProcessSnapshot = useMonitorStore((store) => store.getSessionHistory(sessionId).hasProcessSnapshot);
  const processTotal = useMonitorStore((store) => store.getSessionHistory(sessionId).processTotal);
  const memoryTotal = useMonitorStore(({ monitorData }) => monitorData.get(sessionId)?.memory.total);
  const processes = useMemo(() => monitorSnapshotToProcessInfo(list, memoryTotal), [list, memoryTotal]);
  return { processes, hasProcessSnapshot, processTotal };
}

/** Reads the problem from the store: the core reports it only once, perhaps before the dialog was opened. */
function useChannelProblem(sessionId: string | undefined) {
  const problem = useMonitorStore(({ channelProblem }) => channelProblem.get(sessionId ?? ""));

  function retryChannel(): void {
    if (!sessionId) return;
    useMonitorStore.getState().setChannelProblem(sessionId);
    window.zyravik.monitor.restart(sessionId);
  }
  return { problem, isListOld: isProcessChannelProblem(problem), retryChannel };
}
