import { isProcessChannelProblem, type MonitorUnavailableReason } from "../../bridge/records/monitoring.ts";

const MONITOR_REBUILD_BACKOFF_MS = 300_000;
const MONITOR_PROCESS_FIRST_BLOCK_GRACE_MS = 60_000;
const MONITOR_PROCESS_SILENCE_MS = 15_000;
const MONITOR_PROCESS_SILENCE_MAX_MS = 120_000;
const PROCESS_SILENCE_FACTOR = 2.5;

/**
 * What is known about the health of a session's server. Each new collector of the session continues with it, until the
 * connection ends.
 */
export class CollectorHealth {
  rebuildsWithoutFrame = 0;
  /** Why no figures come, or no processes. */
  readonly problems = new Set<MonitorUnavailableReason>();
  /** Time between the last two process blocks; undefined before the first. */
  processBlockGapMs: number | undefined;
  #backOffUntil = 0;

  /** After a problem has been reported, the watchdog does not reopen the server's channels for a while. */
  get isBackingOff(): boolean {
    return performance.now() < this.#backOffUntil;
  }

  /** A server with many processes needs longer for each block, so the threshold depends on the last interval. */
  get processSilenceThresholdMs(): number {
    if (this.processBlockGapMs === undefined) return MONITOR_PROCESS_FIRST_BLOCK_GRACE_MS;
    const thresholdMs = Math.round(this.processBlockGapMs * PROCESS_SILENCE_FACTOR);
    return Math.min(Math.max(thresholdMs, MONITOR_PROCESS_SILENCE_MS), MONITOR_PROCESS_SILENCE_MAX_MS);
  }

  processesParsed(): void {
    for (const problem of this.problems) if (isProcessChannelProblem(problem)) this.problems.delete(problem);
  }

  backOff(): void {
    this.#backOffUntil = performance.now() + MONITOR_REBUILD_BACKOFF_MS;
  }

  frameParsed(): void {
    for (const problem of this.problems) if (!isProcessChannelProblem(problem)) this.problems.delete(problem);
    this.rebuildsWithoutFrame = 0;
    this.#backOffUntil = 0;
  }
}
