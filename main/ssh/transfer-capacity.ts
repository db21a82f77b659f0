import { debugLog } from "../utils/logs.ts";
import { isTransfer, type SessionRequests } from "./requests.ts";
import { post, type SessionLink, type SessionTable } from "./session-table.ts";

export const SFTP_TRANSFER_TIMEOUT_MS = 300_000;
/** About 25 days. A timer that is set to more fires at once. */
const MAX_TIMEOUT_MS = 2 ** 31 - 1;
/** How many chunked uploads of batch jobs may run at once. */
export const BATCH_CHUNKED_CONCURRENCY = 8;

/** What all transfers of all sessions share: the rate limit and the slots for large files. */
export function createTransferCapacity(table: SessionTable, requests: SessionRequests) {
  let rateLimit = 0;
  const chunkedSlots = new Slots(BATCH_CHUNKED_CONCURRENCY);

  const transferring = new Map<SessionLink, number>();
  const shares = new WeakMap<SessionLink, number>();

  /** The limit applies to all sessions together, so those that are transferring files get equal shares. */
  function shareRateLimit(): void {
    const bytesPerSec = rateLimit / Math.max(1, transferring.size);
    for (const link of transferring.keys()) {
      if ((shares.get(link) ?? 0) === bytesPerSec) continue;
      shares.set(link, bytesPerSec);
      post(link, { type: "set-rate-limit", bytesPerSec });
    }
  }

  requests.observe({
    sending(link, kind) {
      if (!isTransfer(kind)) return;
      const running = transferring.get(link) ?? 0;
      transferring.set(link, running + 1);
      if (running === 0) shareRateLimit();
    },
    settled(link, kind) {
      if (!isTransfer(kind)) return;
      const running = (transferring.get(link) ?? 1) - 1;
      transferring.set(link, running);
      // The next file of a batch follows at once, so only a session that stays idle loses its share.
      if (running === 0) setImmediate(releaseShare, link);
    },
  });

  function releaseShare(link: SessionLink): void {
    if (transferring.get(link) !== 0) return;
    transferring.delete(link);
    shareRateLimit();
  }

  const transferTimeoutForSize = (bytes?: number): number => {
    if (rateLimit === 0 || !bytes || bytes <= 0) return SFTP_TRANSFER_TIMEOUT_MS;
    const expectedMs = Math.ceil((bytes / rateLimit) * 1000);
    return Math.min(MAX_TIMEOUT_MS, Math.max(SFTP_TRANSFER_TIMEOUT_MS, expectedMs * 2 + 30_000));
  };

  return {
    /** In bytes per second, for all transfers together. Anything but a positive number removes the limit. */
    setTransferRateLimit(value: unknown): void {
      const limit = Number(value);
      rateLimit = Number.isFinite(limit) && limit > 0 ? limit : 0;
      debugLog("rate", `set-rate-limit input=${value} limit=${rateLimit} workers=${table.all().length}`);
      shareRateLimit();
    },
    getTransferRateLimit: () => rateLimit,
    transferTimeoutForSize,
    withChunkedSlot: <Result>(signal: AbortSignal, task: () => Promise<Result>) => chunkedSlots.run(signal, task),
  };
}

/** A semaphore: slots are handed out in the order in which they were asked for. */
class Slots {
  #free: number;
  readonly #waiting = new Set<() => void>();

  constructor(count: number) {
    this.#free = count;
  }

  /** The signal ends only the wait for a slot, not the task. */
  async run<Result>(signal: AbortSignal, task: () => Promise<Result>): Promise<Result> {
    signal.throwIfAborted();
    if (this.#free > 0) this.#free -= 1;
    else await this.#wait(signal);
    try {
      return await task();
    } finally {
      const [next] = this.#waiting;
      if (next) next();
      else this.#free += 1;
    }
  }

  #wait(signal: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const leave = () => {
        this.#waiting.delete(leave);
        signal.removeEventListener("abort", leave);
        if (signal.aborted) reject(signal.reason);
        else resolve();
      };
      this.#waiting.add(leave);
      signal.addEventListener("abort", leave);
    });
  }
}
