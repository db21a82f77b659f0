import { ChevronDown, ChevronRight } from "lucide-react";
import { useState } from "react";
import type { GpuDevice } from "../../../bridge/records/monitoring.ts";
import { useText } from "../../texts/index.ts";
import { keepFromCard } from "./card.tsx";
import { formatUsedOfTotal, UsageRow, wholePercentOf } from "./usage-row.tsx";

const MIB = 1024 * 1024;

/** The memory of all GPUs together and, when there are several, of each on request. */
export function GpuRows({ devices = [] }: { devices?: GpuDevice[] }) {
  const t = useText();
  const [isExpanded, setExpanded] = useState(false);
  if (devices.length === 0) return null;
  const usedMB = devices.reduce((sum, { memUsedMB }) => sum + memUsedMB, 0);
  const totalMB = devices.reduce((sum, { memTotalMB }) => sum + memTotalMB, 0);
  const percent = wholePercentOf(usedMB, totalMB);
  const areSeveral = devices.length > 1;
  const toggle = (
    <button
      type="button"
      className="monitor-gpu-toggle"
      aria-expanded={isExpanded}
      data-tooltip={isExpanded ? t("monitor.gpuCollapse") : t("monitor.gpuExpand")}
      onClick={() => setExpanded(!isExpanded)}
      onDoubleClick={keepFromCard}
    >
      GPU
      {isExpanded ? <ChevronDown aria-hidden="true" /> : <ChevronRight aria-hidden="true" />}
    </button>
  );
  return (
    <>
      <UsageRow
        label={areSeveral ? toggle : "GPU"}
        percent={percent}
        detail={`${areSeveral ? `×${devices.length} ` : ""}${formatMemory(usedMB, totalMB)}`}
      >
        {percent}%
      </UsageRow>
      {areSeveral && isExpanded && devices.map((device) => <DeviceRow key={device.uuid} device={device} />)}
    </>
  );
}

function DeviceRow({ device }: { device: GpuDevice }) {
  const { index, name, memUsedMB, memTotalMB } = device;
  const utilisation = withUnit(device.utilPercent, "%");
  const memory = formatMemory(memUsedMB, memTotalMB);
  const facts = [name, utilisation, memory, withUnit(device.tempC, "℃"), withUnit(device.powerW, "W")];
  return (
    <UsageRow
      label={`GPU${index}`}
      percent={wholePercentOf(memUsedMB, memTotalMB)}
      detail={memory}
      tooltip={facts.filter(Boolean).join(" · ")}
    >
      {utilisation ?? "-"}
    </UsageRow>
  );
}

const formatMemory = (usedMB: number, totalMB: number): string => formatUsedOfTotal(usedMB * MIB, totalMB * MIB);

const withUnit = (value: number | undefined, unit: string): string | undefined =>
  value === undefined ? undefined : `${Math.round(value)}${unit}`;
