import type { Duplex } from "node:stream";
import type { Client } from "ssh2";
import { onWake } from "./sleep.ts";
import { keepaliveTimeout, resetKeepalive, sendKeepalive } from "./ssh2-internals.ts";

/** Long enough for a computer that wakes up to find its network again. */
const WAKE_PROBE_TIMEOUT_MS = 30_000;

/**
 * Treats all received data as a sign of life, checked at most once in `everyMs`. On a slow and busy line, the answer to
 * a keepalive request has to wait behind everything else, and the library counts only such answers.
 */
export function resetKeepaliveOnTraffic(client: Client, transport: Duplex, everyMs: number): void {
  let countedAt = 0;
  transport.on("data", () => {
    const now = performance.now();
    if (now - countedAt < everyMs) return;
    countedAt = now;
    resetKeepalive(client);
  });
}

/**
 * Checks the connection each time that the computer has slept, because many connections do not survive that. The
 * regular keepalive requests would take minutes to notice.
 */
export function probeAfterSleep(client: Client, transport: Duplex): void {
  let limit: NodeJS.Timeout | undefined;
  const stop = onWake(() => {
    clearTimeout(limit);
    limit = setTimeout(() => {
      client.emit("error", keepaliveTimeout());
    }, WAKE_PROBE_TIMEOUT_MS);
    transport.once("data", () => clearTimeout(limit));
    sendKeepalive(client);
  });
  client.once("close", () => {
    stop();
    clearTimeout(limit);
  });
}
