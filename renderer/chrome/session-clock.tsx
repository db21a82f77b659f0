import { memo, useEffect, useState } from "react";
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

interface LatencyProps {
  /** In milliseconds; below 0 when there is none. */
  latency: number;
  /** Whether the measurement is too old to be shown as current. */
  isStale(now: number): boolean;
}

export const Latency = memo(function Latency({ latency, isStale }: LatencyProps) {
  const t = useText();
  const now = useNow();
  if (latency < 0) return null;
  if (isStale(now)) return <span data-tooltip={t("statusBar.latencyStale")}>--</span>;
  return <span className="is-connected">{t("statusBar.latencyValue", { value: Math.round(latency) })}</span>;
});

/** The time, kept up to date while it is shown. */
function useNow(): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return now;
}
