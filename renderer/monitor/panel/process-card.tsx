import { memo } from "react";
import type { TopProcess } from "../../../bridge/records/monitoring.ts";
import { joinClasses } from "../../kit/join-classes.ts";
import { Needle } from "../../kit/needle.tsx";
import { useText } from "../../texts/index.ts";
import { cpuPercentToThreads } from "../cpu-figures.ts";
import type { MonitorEmptyState } from "../panel-state.ts";
import { Card, EmptyText } from "./card.tsx";

const ROW_PLACES = [0, 1, 2, 3, 4];

interface ProcessCardProps {
  processes: readonly TopProcess[];
  threads: number;
  memoryTotal: number;
  emptyState: MonitorEmptyState;
}

export const ProcessCard = memo(function ProcessCard({
  processes,
  threads,
  memoryTotal,
  emptyState,
}: ProcessCardProps) {
  const t = useText();
  return (
    <Card
      dialog="process-manager"
      className="monitor-processes"
      label={t("monitor.openProcessManager")}
      tooltip={t("monitor.doubleClickProcessManager")}
    >
      <div className="monitor-table-row monitor-table-row--head">
        <span>{t("monitor.process")}</span>
        <span>{threads > 0 ? t("monitor.threadHeader", { count: threads }) : t("monitor.threadHeaderPlain")}</span>
        <span>{t("monitor.memory")}</span>
      </div>
      <div className={joinClasses("monitor-table-body", emptyState !== null && "has-overlay")}>
        {ROW_PLACES.map((place) => (
          <ProcessRow key={`${place} ${processes[place]?.pid}`} process={processes[place]} memoryTotal={memoryTotal} />
        ))}
        {emptyState && <EmptyText state={emptyState} />}
      </div>
    </Card>
  );
});

interface ProcessRowProps {
  process?: TopProcess;
  memoryTotal: number;
}

function ProcessRow({ process, memoryTotal }: ProcessRowProps) {
  // A full CPU meter is one busy thread.
  const cpuShare = Number(process?.cpu) / 100;
  const memoryShare = process && memoryTotal > 0 ? process.memBytes / memoryTotal : 0;
  return (
    <div className="monitor-table-row">
      <span data-tooltip={process?.command}>{process?.name ?? "-"}</span>
      <span>
        {process ? cpuPercentToThreads(process.cpu) : "-"}
        {cpuShare > 0 && <Needle inCell tone="green" share={cpuShare} />}
      </span>
      <span>
        {process?.mem ?? "-"}
        {memoryShare > 0 && <Needle inCell tone="orange" share={memoryShare} />}
      </span>
    </div>
  );
}
