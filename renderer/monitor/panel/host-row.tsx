import { memo } from "react";
import { IpQuickActions } from "../../kit/ip-quick-actions.tsx";
import { joinClasses } from "../../kit/join-classes.ts";
import { copyAddress } from "../../network/copy-address.ts";
import { openDialog } from "../../state/open-dialog.ts";
import { useText } from "../../texts/index.ts";
import { keepFromCard } from "./card.tsx";

const IPV4_SHAPE = /^\d{1,3}(\.\d{1,3}){3}$/;

/** The server's address, which a click copies, and the network tools for it. Empty without a session. */
export const HostRow = memo(function HostRow({ host }: { host: string }) {
  const t = useText();
  const openPingMonitor = (pingInitialTab: "ping" | "trace") =>
    openDialog("ping-monitor", { pingTarget: host, pingInitialTab, pingAutoStart: host !== "" });
  return (
    <div role="none" className="monitor-host" onDoubleClick={keepFromCard}>
      <button
        type="button"
        className={joinClasses("monitor-row", !IPV4_SHAPE.test(host) && "may-shrink")}
        disabled={!host}
        data-tooltip={host ? t("monitor.clickToCopyIp") : undefined}
        onClick={() => void copyAddress(host, "monitor")}
      >
        <span className="monitor-row__label">IP</span>
        <span className="monitor-host__address">{host || "-"}</span>
      </button>
      <IpQuickActions
        onLookup={() => openDialog("ip-detail", { ipDetailTarget: host })}
        onPing={() => openPingMonitor("ping")}
        onTrace={() => openPingMonitor("trace")}
      />
    </div>
  );
});
