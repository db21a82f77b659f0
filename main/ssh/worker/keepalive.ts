import type { Duplex } from "node:stream";
import type { Client } from "ssh2";
import { onWake } from "./sleep.ts";
import { keepaliveTimeout, resetKeepalive, sendKeepalive } from "./ssh2-internals.ts";

/** Time enough for a computer that wakes up to find its network again. */
const WAKE_PROBE_TIMEOUT_MS = 30_000;

/**
 * On a slow line that is busy, the answer to a probe waits behind everything else. Whatever arrives shows that the
 * server lives; the library would only believe an answer.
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

/** Many links don't outlive the sleep of the computer. The regular probes would take minutes to find that out. */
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
