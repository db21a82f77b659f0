import { memo, useEffect, useState } from "react";
import { useShallow } from "zustand/shallow";
import type { MonitorData } from "../../bridge/records/monitoring.ts";
import { setVisibleInterval } from "../kit/visible-interval.ts";
import { isSampleStale, LATENCY_STALE_MS } from "../monitor/staleness.ts";
import { useFigures } from "../monitor/use-figures.ts";
import type { SessionEntry } from "../state/sessions.ts";
import { useText } from "../texts/index.ts";
import { formatDuration } from "./duration.ts";

type SessionTimerProps = Pick<SessionEntry, "status" | "connectedAt" | "disconnectedAt">;

/** How long a session has been connected, or gone. */
export const SessionTimer = memo(function SessionTimer({ status, connectedAt, disconnectedAt }: SessionTimerProps) {
  const t = useText();
  const now = useNow();
  // The session may have changed since the last tick.
  const since = (time: number) => ({ duration: formatDuration(Math.max(0, now - time)) });

  if (status === "connecting") return <span>{t("statusBar.connecting")}</span>;
  if (status === "connected") {
    return connectedAt ? <span className="is-connected">{t("statusBar.connectedFor", since(connectedAt))}</span> : null;
  }
  if (!disconnectedAt) return null;
  return <span className="is-disconnected">{t("statusBar.disconnectedFor", since(disconnectedAt))}</span>;
});

/** The round trip to the session's host, as the core last measured it. */
export const SessionLatency = memo(function SessionLatency({ sessionId }: { sessionId: string }) {
  const ping = useFigures(useShallow(({ monitorData }) => monitorData.get(sessionId)?.ping));
  return ping ? <Latency {...ping} /> : null;
});

export const Latency = memo(function Latency({ latency, sampledAt }: MonitorData["ping"]) {
  const t = useText();
  const now = useNow();
  if (latency < 0) return null;
  if (isSampleStale(sampledAt, now, LATENCY_STALE_MS))
    return <span data-tooltip={t("statusBar.latencyStale")}>--</span>;
  return <span className="is-connected">{t("statusBar.latencyValue", { value: Math.round(latency) })}</span>;
});

/** The time, kept up to date while it is shown. */
function useNow(): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => setVisibleInterval(() => setNow(Date.now()), 1000), []);
  return now;
}
