import { post, type SessionConnection } from "./session-table.ts";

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
export function armWatchdog(connection: SessionConnection, callbacks: WatchdogCallbacks): void {
  if (connection.watchdogTimer) return;
  let silentMs = 0;
  let lastActivityCount = connection.activityCount;

  const tick = () => {
    connection.watchdogTimer = undefined;
    if (!callbacks.isWaiting()) return;
    silentMs = connection.activityCount === lastActivityCount ? silentMs + DEAD_LINK_CHECK_INTERVAL_MS : 0;
    lastActivityCount = connection.activityCount;
    if (silentMs >= DEAD_LINK_TIMEOUT_MS) return callbacks.onDeadLink(silentMs);
    if (silentMs > 0) post(connection, { type: "keepalive" });
    schedule();
  };
  const schedule = () => {
    connection.watchdogTimer = setTimeout(tick, DEAD_LINK_CHECK_INTERVAL_MS).unref();
  };
  schedule();
}
