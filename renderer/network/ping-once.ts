import type { LocalPingResult } from "../../bridge/records/monitoring.ts";
import { errorMessage } from "../state/error-message.ts";
import { logFailure } from "../state/page-log.ts";

/** Pings a host from this machine. A request that the core refuses is one more reason why nothing was sent. */
export async function pingOnce(host: string): Promise<LocalPingResult> {
  try {
    return await window.zyravik.system.localPing(host);
  } catch (error) {
    logFailure("ping", error);
    return { latency: -1, ttl: 0, failure: errorMessage(error) };
  }
}
