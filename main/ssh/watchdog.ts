import { post, type SessionLink } from "./session-table.ts";

const DEAD_LINK_TIMEOUT_MS = 90_000;
const DEAD_LINK_CHECK_INTERVAL_MS = 15_000;

export interface WatchdogCallbacks {
  /** Whether something still waits for an answer. */
  isWaiting(): boolean;
  onDeadLink(silentMs: number): void;
}

/**
 * Watches a session while a request waits: a link on which nothing more is heard is dead, even when the system still
 * believes in it. A command may be silent for long, so a silent link is probed.
 *
 * Silence is counted in ticks and not by the clock, so that a computer that slept does not lose its sessions on waking.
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
