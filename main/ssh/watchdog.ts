import { post, type SessionLink } from "./session-table.ts";

const DEAD_LINK_TIMEOUT_MS = 90_000;
const DEAD_LINK_CHECK_INTERVAL_MS = 15_000;

export interface WatchdogCallbacks {
  /** Whether a request is still open. */
  isWaiting(): boolean;
  onDeadLink(silentMs: number): void;
}

/**
 * Detects a dead link while a request is open, even if the system still considers the connection established. The link
 * counts as dead if no message arrives for `DEAD_LINK_TIMEOUT_MS`. Since a command may print nothing for a long time,
 * the server is probed meanwhile.
 *
 * The time is measured in timer ticks and not by the clock, so that a computer does not lose its sessions when it wakes
 * up.
 */
export function armWatchdog(link: SessionLink, callbacks: WatchdogCallbacks): void {
  if (link.watchdogTimer) return;
  let silentMs = 0;
  let lastActivityCount = link.activityCount;

  const tick = () => {
    link.watchdogTimer = undefined;
    if (!callbacks.isWaiting()) return;
    silentMs = link.activityCount === lastActivityCount ? silentMs + DEAD_LINK_CHECK_INTERVAL_MS : 0;
    lastActivityCount = link.activityCount;
    if (silentMs >= DEAD_LINK_TIMEOUT_MS) return callbacks.onDeadLink(silentMs);
    if (silentMs > 0) post(link, { type: "keepalive" });
    schedule();
  };
  const schedule = () => {
    link.watchdogTimer = setTimeout(tick, DEAD_LINK_CHECK_INTERVAL_MS).unref();
  };
  schedule();
}
