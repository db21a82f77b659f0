/** After a pause, as much may be moved at once as the limit allows in this time. */
const BURST_S = 0.1;

interface Waiting {
  length: number;
  resolve(): void;
}

/** Limits the speed of all transfers of a session together. */
export class RateBucket {
  /** 0: no limit. */
  #bytesPerSec = 0;
  #available = 0;
  #filledAt = performance.now();
  readonly #waiting: Waiting[] = [];
  #timer: NodeJS.Timeout | undefined;

  /** Applies at once, also to blocks that are already waiting. */
  setRate(bytesPerSec: number): void {
    this.#fill();
    // A block may have exceeded the limit. Making up for that takes as long at the new rate as at the old one.
    this.#available = this.#bytesPerSec > 0 ? (this.#available / this.#bytesPerSec) * bytesPerSec : 0;
    this.#bytesPerSec = bytesPerSec;
    this.#serve();
  }

  /** Returns the length for the next block. Under a low limit blocks are small, so that the user can see progress. */
  pieceLength(longest: number): number {
    if (this.#bytesPerSec === 0) return longest;
    return Math.min(longest, Math.max(1024, Math.ceil(this.#bytesPerSec * BURST_S)));
  }

  /** Waits until `length` bytes may be moved. */
  async take(length: number, signal: AbortSignal): Promise<void> {
    if (this.#bytesPerSec === 0) return;
    await new Promise<void>((resolve, reject) => {
      const waiting = { length, resolve };
      this.#waiting.push(waiting);
      const abort = () => {
        const index = this.#waiting.indexOf(waiting);
        if (index >= 0) this.#waiting.splice(index, 1);
        reject(signal.reason);
      };
      waiting.resolve = () => {
        signal.removeEventListener("abort", abort);
        resolve();
      };
      if (signal.aborted) abort();
      else signal.addEventListener("abort", abort, { once: true });
      this.#serve();
    });
  }

  #fill(): void {
    const now = performance.now();
    const gained = ((now - this.#filledAt) / 1000) * this.#bytesPerSec;
    this.#available = Math.min(this.#available + gained, this.#bytesPerSec * BURST_S);
    this.#filledAt = now;
  }

  #serve(): void {
    clearTimeout(this.#timer);
    this.#fill();
    while (this.#waiting.length > 0 && (this.#bytesPerSec === 0 || this.#available > 0)) {
      const next = this.#waiting.shift();
      this.#available -= next?.length ?? 0; // This may become negative, and then the next block waits for longer.
      next?.resolve();
    }
    if (this.#waiting.length === 0) return;
    const waitMs = Math.min((-this.#available / this.#bytesPerSec) * 1000 + 1, 1000);
    this.#timer = setTimeout(() => this.#serve(), waitMs);
  }
}
