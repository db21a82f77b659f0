import type { MonitorData } from "../../bridge/records/monitoring.ts";
import type { MonitorServices } from "./services.ts";

const TICK_MS = 1000;
const TICKS_PER_PING = 5;
const PING_TIMEOUT_MS = 3000;

/**
 * Pings a session's host directly from this machine while a window views the session, even if the SSH connection goes
 * through a proxy or a jump host.
 */
export class LatencySampler {
  latest: MonitorData["ping"] | undefined;
  readonly #timer: NodeJS.Timeout;
  #ticks = 0;

  constructor(sessionId: string, services: MonitorServices, isViewed: () => boolean) {
    const collectPing = async () => {
      if (!isViewed() || services.isWindowMoving() || ++this.#ticks % TICKS_PER_PING !== 1) return;
      const host = services.ssh.getConnectionConfig(sessionId)?.host;
      if (!host) return;
      const { latency } = await services.ping(host, PING_TIMEOUT_MS);
      this.latest = { latency, sampledAt: Date.now() };
    };
    this.#timer = setInterval(() => void collectPing(), TICK_MS);
  }

  pingAtNextTick(): void {
    this.#ticks = 0;
  }

  stop(): void {
    clearInterval(this.#timer);
  }
}
