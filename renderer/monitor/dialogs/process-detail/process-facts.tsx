import { Table } from "../../../kit/table.tsx";
import type { ProcessInfo } from "../../../state/process-info.ts";
import { useText } from "../../../texts/index.ts";
import { cpuPercentToThreads } from "../../cpu-figures.ts";

const KIB_PER_GIB = 1024 * 1024;
const MAX_KIB_SHOWN = 10 * 1024;

export function ProcessFacts({ process }: { process: ProcessInfo }) {
  const t = useText();
  return (
    <Table className="process-detail__facts">
      <tbody>
        <tr>
          <Fact label="PID" value={process.pid} />
          <Fact label={t("processManager.parentPid")} value={process.ppid} />
        </tr>
        <tr>
          <Fact label={t("processManager.user")} value={process.user} />
          <Fact label={t("processManager.status")} value={process.status} />
        </tr>
        <tr>
          <Fact label={t("processManager.threadLabel")} value={cpuPercentToThreads(process.cpu)} />
          <Fact label={t("processManager.memoryPercent")} value={`${process.memory.toFixed(1)}%`} />
        </tr>
        <tr>
          <Fact label="VSZ" value={fmtMem(process.vsz)} />
          <Fact label="RSS" value={fmtMem(process.rss)} />
        </tr>
        <tr>
          <Fact label={t("processManager.startTime")} value={process.startTime} />
          <Fact label={t("processManager.processName")} value={process.name} />
        </tr>
        <tr>
          <Fact isWide label={t("processManager.location")} value={process.exePath} />
        </tr>
        <tr>
          <Fact isWide label={t("processManager.commandLine")} value={process.command} />
        </tr>
      </tbody>
    </Table>
  );
}

function Fact({ label, value, isWide }: { label: string; value?: string | number; isWide?: boolean }) {
  return (
    <>
      <th scope="row">{label}</th>
      <td colSpan={isWide ? 3 : undefined}>{value || "-"}</td>
    </>
  );
}

function fmtMem(kib: number): string {
  if (kib <= 0) return "-";
  if (kib >= KIB_PER_GIB) return `${(kib / KIB_PER_GIB).toFixed(1)} G`;
  return kib >= MAX_KIB_SHOWN ? `${(kib / 1024).toFixed(1)} M` : `${Math.round(kib)} K`;
}
