import { ArrowDown, ArrowUp } from "lucide-react";
import type { MonitorData } from "../../../bridge/records/monitoring.ts";
import { formatSpeed } from "../../kit/format.ts";
import { Select } from "../../kit/select/select.tsx";
import { Tooltip } from "../../kit/tooltip/tooltip.tsx";
import { useText } from "../../texts/index.ts";
import type { NetworkBar } from "../history.ts";
import { useMonitorStore } from "../monitor-store.ts";
import { selectPreferredNetworkInterface } from "../network-interface.ts";
import { Card, keepFromCard } from "./card.tsx";
import { NetworkChart } from "./network-chart.tsx";

interface NetworkCardProps {
  sessionId: string;
  network?: MonitorData["network"];
  bars: readonly NetworkBar[];
  /** False if the last rates are out of date. */
  isCurrent: boolean;
  selectedIface: string;
}

export function NetworkCard({ sessionId, network, bars, isCurrent, selectedIface }: NetworkCardProps) {
  const t = useText();
  const { tx = null, rx = null } = (isCurrent && bars.at(-1)) || {};
  const shownIface = (network && selectPreferredNetworkInterface(network, selectedIface)) ?? "";
  return (
    <Card
      dialog="network-monitor"
      className="monitor-network"
      label={t("monitor.openNetworkMonitor")}
      tooltip={t("monitor.doubleClickNetworkMonitor")}
    >
      <div className="monitor-network__head">
        <span className="monitor-network__rate is-sent" data-tooltip={t("monitor.uplinkRate")}>
          <ArrowUp aria-hidden="true" />
          {formatRate(tx)}
        </span>
        <span className="monitor-network__rate is-received" data-tooltip={t("monitor.downlinkRate")}>
          <ArrowDown aria-hidden="true" />
          {formatRate(rx)}
        </span>
        {network && network.interfaces.length > 0 && (
          <span role="none" className="monitor-network__interface" onDoubleClick={keepFromCard}>
            <Tooltip content={shownIface} nowrap>
              <Select
                density="inline"
                menuAlign="end"
                tooltipBoundary
                ariaLabel={t("monitor.networkInterface")}
                value={shownIface}
                options={network.interfaces.map(({ name }) => ({ value: name, label: name }))}
                onChange={(name) => useMonitorStore.getState().setSelectedIface(sessionId, name)}
              />
            </Tooltip>
          </span>
        )}
      </div>
      <NetworkChart bars={bars} />
    </Card>
  );
}

const formatRate = (bytesPerSecond: number | null): string =>
  bytesPerSecond === null ? "--" : `${formatSpeed(bytesPerSecond)}/s`;
