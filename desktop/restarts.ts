import { setTimeout as sleep } from "node:timers/promises";

/** What ended it, such as a lack of memory, may still be there for the next one. */
const PAUSES_MS = [0, 1000, 2000, 4000, 8000];
/** Whatever has run for so long was not part of the trouble. */
const LONG_RUN_MS = 10_000;

/** The growing pauses before something is started again that has ended by itself. */
export class Restarts {
  #count = 0;
  #runningSince = Number.POSITIVE_INFINITY;

  noteRunning(): void {
    this.#runningSince = Date.now();
  }

  /** Completes when it may be started again, or at once with false after too many attempts. The next call begins anew. */
  async wait(): Promise<boolean> {
    if (Date.now() - this.#runningSince > LONG_RUN_MS) this.#count = 0;
    this.#runningSince = Number.POSITIVE_INFINITY;
    const pauseMs = PAUSES_MS[this.#count++];
    if (pauseMs === undefined) this.#count = 0;
    else await sleep(pauseMs);
    return pauseMs !== undefined;
  }
}
