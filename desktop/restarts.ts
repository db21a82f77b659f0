import { setTimeout as sleep } from "node:timers/promises";

/** The pauses grow, because the cause, such as a lack of memory, may last for a while. */
const PAUSES_MS = [0, 1000, 2000, 4000, 8000];
/** After running for this long, the next end is treated as a new problem. */
const LONG_RUN_MS = 10_000;

/** Limits how often something that has ended unexpectedly is started again. */
export class Restarts {
  #count = 0;
  #runningSince = Number.POSITIVE_INFINITY;

  noteRunning(): void {
    this.#runningSince = Date.now();
  }

  /**
   * Waits until the next attempt may be made. After too many attempts, returns false at once and starts counting anew.
   */
  async wait(): Promise<boolean> {
    if (Date.now() - this.#runningSince > LONG_RUN_MS) this.#count = 0;
    this.#runningSince = Number.POSITIVE_INFINITY;
    const pauseMs = PAUSES_MS[this.#count++];
    if (pauseMs === undefined) this.#count = 0;
    else await sleep(pauseMs);
    return pauseMs !== undefined;
  }
}
