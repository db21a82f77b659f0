import { type ReactNode, useMemo, useState } from "react";
import type { Confirm } from "../../../kit/question/confirm.ts";
import { useAppStore } from "../../../state/app-store.ts";
import type { ProcessInfo } from "../../../state/process-info.ts";
import { type Translate, useText } from "../../../texts/index.ts";
import { totalThreadsOf } from "../../cpu-figures.ts";
import { useMonitorStore } from "../../monitor-store.ts";
import { killProcess } from "../kill-process.ts";
import { pollProcessDetail } from "../process-detail/refresh-cycle.ts";
import type { MenuPoint } from "../row-menu.tsx";
import { type Column, WindowedTable } from "../windowed-table.tsx";
import { ProcessMenu } from "./process-menu.tsx";
import { ProcessRow, type ProcessRowActions } from "./process-row.tsx";
import { type ProcessSort, type ProcessSortField, sortProcesses } from "./process-rows.ts";
import { useHeldOrder } from "./use-held-order.ts";

const PROCESS_ROW_HEIGHT = 32;

interface ProcessTableProps {
  sessionId: string;
  /** The rows that have passed the filter. */
  rows: readonly ProcessInfo[];
  filter: string;
  sort: ProcessSort;
  onSort(field: ProcessSortField): void;
  confirm: Confirm;
  placeholder: ReactNode;
}

/** The processes of one session; give it that session's id as its key, so that no open menu outlives it. */
export function ProcessTable({ sessionId, rows, filter, sort, onSort, confirm, placeholder }: ProcessTableProps) {
  const t = useText();
  const threads = useMonitorStore(({ monitorData }) => totalThreadsOf(monitorData.get(sessionId)?.cpu.cores));
  const [menu, setMenu] = useState<{ at: MenuPoint; process: ProcessInfo }>();
  const [markedPid, setMarkedPid] = useState<number>();
  const sorted = useMemo(() => sortProcesses(rows, sort), [rows, sort]);
  const { shownRows, hasLeft, pointerHandlers } = useHeldOrder(sorted, JSON.stringify([filter, sort]));

  const actions = useMemo(
    (): ProcessRowActions => ({
      clearMark: () => setMarkedPid(undefined),
      openMenu(process, at) {
        setMarkedPid(process.pid);
        setMenu({ at, process });
      },
      openDetail(process) {
        const { setDetailProcess, setProcessDetailOpen } = useAppStore.getState();
        setDetailProcess(process, sessionId);
        setProcessDetailOpen(true);
      },
      async handleKill({ pid, name, startTicks }, signal) {
        if (await killProcess(confirm, { sessionId, pid, name, startTicks }, signal))
          await pollProcessDetail(sessionId);
      },
    }),
    [sessionId, confirm],
  );

  return (
    <>
      <WindowedTable
        {...pointerHandlers}
        aria-label={t("dataTableA11y.processList")}
        columns={processColumns(t, threads)}
        order={sort === "smart" ? { field: "cpu", direction: "descending" } : sort}
        onSort={onSort}
        rows={shownRows}
        rowHeightPx={PROCESS_ROW_HEIGHT}
        placeholder={placeholder}
        renderRow={(process) => (
          <ProcessRow
            key={process.pid}
            process={process}
            isMarked={process.pid === markedPid}
            hasLeft={hasLeft(process.pid)}
            actions={actions}
          />
        )}
      />
      {menu && <ProcessMenu {...menu} actions={actions} onClose={() => setMenu(undefined)} />}
    </>
  );
}

function processColumns(t: Translate, threads: number): Column<ProcessSortField>[] {
  const threadHeader =
    threads > 0 ? t("processManager.threadHeader", { count: threads }) : t("processManager.threadHeaderPlain");
  return [
    { header: t("processManager.pid"), widthPx: 70, sortsBy: "pid", isNumber: true },
    { header: t("processManager.user"), widthPx: 84, sortsBy: "user" },
    { header: t("processManager.memory"), widthPx: 85, sortsBy: "memory", isNumber: true },
    { header: threadHeader, widthPx: 80, sortsBy: "cpu", isNumber: true },
    { header: t("processManager.status"), widthPx: 80 },
    { header: t("processManager.commandLine"), widthPx: 110, grows: true },
    { header: t("dataTableA11y.location"), widthPx: 200 },
    { header: t("processManager.actions"), widthPx: 130 },
  ];
}
