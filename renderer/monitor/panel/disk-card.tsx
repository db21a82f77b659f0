import { memo, useRef } from "react";
import type { DiskPartition } from "../../../bridge/records/monitoring.ts";
import { Needle } from "../../kit/needle.tsx";
import { useRowsInView } from "../../kit/use-rows-in-view.ts";
import { useText } from "../../texts/index.ts";
import { type MonitorPanelState, resolveMonitorEmptyState } from "../panel-state.ts";
import { EmptyText } from "./card.tsx";
import { formatUsedOfTotal } from "./usage-row.tsx";

const ROW_HEIGHT_PX = 22;

/** The head scrolls with the rows and sticks to the top, so its columns line up with theirs beside a scroll bar too. */
export function DiskCard({ partitions = [], state }: { partitions?: DiskPartition[]; state: MonitorPanelState }) {
  const t = useText();
  // A file system may be mounted over another; the last one is what is found there.
  const byMountPoint = new Map(partitions.map((partition) => [partition.mountPoint, partition]));
  const scroller = useRef<HTMLDivElement>(null);
  // A server may have a thousand, with other names each second.
  const { first, end, padding } = useRowsInView(scroller, byMountPoint.size, ROW_HEIGHT_PX);
  return (
    <div ref={scroller} className="monitor-disks">
      <div className="monitor-table-row monitor-table-row--head">
        <span>{t("monitor.mountPoint")}</span>
        <span>{t("monitor.usedTotal")}</span>
      </div>
      <div className="monitor-table-body" style={padding}>
        {[...byMountPoint.values()].slice(first, end).map((partition) => (
          <DiskRow key={partition.mountPoint} {...partition} />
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
