const MONITOR_REBUILD_BACKOFF_MS = 300_000;
const MONITOR_PROCESS_FIRST_BLOCK_GRACE_MS = 60_000;
const MONITOR_PROCESS_SILENCE_MS = 15_000;
const MONITOR_PROCESS_SILENCE_MAX_MS = 120_000;
const PROCESS_SILENCE_FACTOR = 2.5;

/** What a session's collectors have learnt about its server. Each hands it on to the next, until the link ends. */
export class CollectorHealth {
  rebuildsWithoutFrame = 0;
  /** Between the last two process blocks; none before the first. */
  processBlockGapMs: number | undefined;
  #backOffUntil = 0;

  /** The watchdog leaves a server alone for a while once it has been reported. */
  get isBackingOff(): boolean {
    return Date.now() < this.#backOffUntil;
  }

  /** A server with many processes takes long for each block, so the threshold follows its pace. */
  get processSilenceThresholdMs(): number {
    if (this.processBlockGapMs === undefined) return MONITOR_PROCESS_FIRST_BLOCK_GRACE_MS;
    const thresholdMs = Math.round(this.processBlockGapMs * PROCESS_SILENCE_FACTOR);
    return Math.min(Math.max(thresholdMs, MONITOR_PROCESS_SILENCE_MS), MONITOR_PROCESS_SILENCE_MAX_MS);
  }

  backOff(): void {
    this.#backOffUntil = Date.now() + MONITOR_REBUILD_BACKOFF_MS;
  }

  frameParsed(): void {
    this.rebuildsWithoutFrame = 0;
    this.#backOffUntil = 0;
  }
}
