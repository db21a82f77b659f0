/*
 * Draws the disk, network and GPU panels from figures that are already parsed. Disks and
 * interfaces default to an empty list, so those two panels show just their title until there is
 * something to list. Sizes reach the formatting code in bytes, for which the GPU memory figures
 * are converted first.
 */
import { useRef } from "react";
import type { GpuDevice } from "../../../../bridge/records/monitoring.ts";
import type { RemoteDisk } from "../../../../bridge/remote-disks.ts";
import { formatSize } from "../../../kit/format.ts";
import { useRowsInView } from "../../../kit/use-rows-in-view.ts";
import { useText } from "../../../texts/index.ts";
import { Panel, Progress, Usage } from "./panel.tsx";
import type { SystemLiveInfo } from "./parsers.ts";
import { clampPercent, percentOf } from "./view-state.ts";

/**
 * The range of drawn rows is reckoned from this height, so the styled height of a list item has to
 * agree with it.
 */
const DISK_HEIGHT_PX = 36;
/**
 * Factor from the GPU memory figures to bytes: 8192 becomes 8589934592.
 */
const MIB = 1024 * 1024;

export function DiskPanel({ disks = [] }: { disks?: readonly RemoteDisk[] }) {
  const t = useText();
  return (
    <Panel isHalf title={t("systemInfo.disk")} tone="green">
      {disks.length > 0 && <DiskList disks={disks} />}
    </Panel>
  );
}

/**
 * Draws only the rows from `first` up to, but not including, `end`; the padding takes the place of
 * the others. Places are assigned before the slice, so a disk keeps its key while the list
 * scrolls: a slice from 10 to 20 has the keys 10 to 19.
 */
function DiskList({ disks }: { disks: readonly RemoteDisk[] }) {
  const scroller = useRef<HTMLDivElement>(null);
  const { first, end, padding } = useRowsInView(scroller, disks.length, DISK_HEIGHT_PX);
  return (
    <div ref={scroller} className="system-info__disks">
      <ul style={padding}>
        {[...disks.entries()]
          .slice(first, end)
          .map(([place, { mountPoint: mount, device, used, total, usagePercent: pct }]) => (
            <li key={place}>
              <p className="system-info__line">
                <span className="system-info__name" data-tooltip={`${mount} ${device}`}>
                  {mount}
                </span>
                <Usage used={used} total={total} pct={pct} />
              </p>
              <Progress label={mount} pct={pct} color="green" />
            </li>
          ))}
      </ul>
    </div>
  );
}

/**
 * Names serve as keys, so each interface must occur once. The figures are shown as amounts of
 * data, not as rates.
 */
export function NetworkPanel({ interfaces = [] }: { interfaces?: SystemLiveInfo["netIfaces"] }) {
  const t = useText();
  return (
    <Panel title={t("systemInfo.network")} tone="green">
      {interfaces.length > 0 && (
        <ul className="system-info__interfaces">
          {interfaces.map(({ name, rx, tx }) => (
            <li key={name}>
              <span className="system-info__name" data-tooltip={name}>
                {name}
              </span>
              <span>
                <small data-tone="green">▼</small> {t("systemInfo.receive")} {formatSize(rx)}
              </span>
              <span>
                <small data-tone="orange">▲</small> {t("systemInfo.send")} {formatSize(tx)}
              </span>
            </li>
          ))}
        </ul>
      )}
    </Panel>
  );
}

export function GpuPanel({ devices }: { devices: readonly GpuDevice[] }) {
  const t = useText();
  return (
    <Panel title={t("systemInfo.gpu")} tone="accent">
      {devices.map((device) => (
        <Gpu key={device.uuid} {...device} />
      ))}
    </Panel>
  );
}

/**
 * The bar shows the share of memory in use, not the load, which is the percentage beside the name.
 * An unknown load shows as a dash, whereas an unknown temperature or power draw is left out.
 */
function Gpu({ index, name, utilPercent, memUsedMB, memTotalMB, tempC, powerW, powerLimitW }: GpuDevice) {
  const pct = clampPercent(percentOf(memUsedMB, memTotalMB));
  // Follows the power reading and appears only with it: 120.4 and 250 give "120W / 250W".
  const powerLimit = powerLimitW === undefined ? "" : ` / ${Math.round(powerLimitW)}W`;
  return (
    <div>
      <p className="system-info__line">
        <span className="system-info__name" data-tooltip={name}>{`GPU${index} · ${name}`}</span>
        <span>{utilPercent === undefined ? "-" : `${Math.round(utilPercent)}%`}</span>
        <Usage used={memUsedMB * MIB} total={memTotalMB * MIB} pct={pct} />
        {tempC !== undefined && <span className="system-info__quiet">{Math.round(tempC)}℃</span>}
        {powerW !== undefined && <span className="system-info__quiet">{`${Math.round(powerW)}W${powerLimit}`}</span>}
      </p>
      <Progress label={`GPU${index}`} pct={pct} color="accent" />
    </div>
  );
}
