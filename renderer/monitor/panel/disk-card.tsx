import { memo } from "react";
import type { DiskPartition } from "../../../bridge/records/monitoring.ts";
import { Needle } from "../../kit/needle.tsx";
import { useText } from "../../texts/index.ts";
import { type MonitorPanelState, resolveMonitorEmptyState } from "../panel-state.ts";
import { EmptyText } from "./card.tsx";
import { formatUsedOfTotal } from "./usage-row.tsx";

/** The head scrolls with the rows and sticks to the top, so its columns line up with theirs beside a scroll bar too. */
export function DiskCard({ partitions = [], state }: { partitions?: DiskPartition[]; state: MonitorPanelState }) {
  const t = useText();
  // A file system may be mounted over another; the last one is what is found there.
  const byMountPoint = new Map(partitions.map((partition) => [partition.mountPoint, partition]));
  return (
    <div className="monitor-disks">
      <div className="monitor-table-row monitor-table-row--head">
        <span>{t("monitor.mountPoint")}</span>
        <span>{t("monitor.usedTotal")}</span>
      </div>
      <div className="monitor-table-body">
        {Array.from(byMountPoint, ([mountPoint, partition]) => (
          <DiskRow key={mountPoint} {...partition} />
        ))}
        {partitions.length === 0 && <EmptyText state={resolveMonitorEmptyState(state, false)} />}
      </div>
    </div>
  );
}

const DiskRow = memo(function DiskRow({ device, mountPoint, used, total, usagePercent }: DiskPartition) {
  return (
    <div className="monitor-table-row">
      <span data-tooltip={mountPoint}>{mountPoint}</span>
      <span>
        {formatUsedOfTotal(used, total)}
        {device.startsWith("/dev/") && usagePercent > 0 && <Needle inCell tone="green" share={usagePercent / 100} />}
      </span>
    </div>
  );
});
