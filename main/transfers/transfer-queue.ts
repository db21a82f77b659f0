import { coreFailure } from "../../bridge/error-kinds.ts";
import type { TransferJob } from "./transfer-job.ts";

interface Entry {
  job: TransferJob;
  state: "queued" | "paused" | "running" | "stopping";
  isReady: boolean;
  run(): Promise<void>;
  completion: PromiseWithResolvers<void>;
}

/** Runs so many jobs at a time, for all sessions and windows together, in the order of their arrival. */
export class TransferCoordinator {
  readonly #concurrency: number;
  readonly #entries = new Map<string, Entry>();
  readonly #waiting = new Set<Entry>();
  #running = 0;

  constructor(concurrency = 3) {
    this.#concurrency = concurrency;
  }

  /** Queued, paused in the queue or running. */
  get size(): number {
    return this.#entries.size;
  }

  jobs(): TransferJob[] {
    return Array.from(this.#entries.values(), ({ job }) => job);
  }

  get(transferId: string): TransferJob | undefined {
    return this.#entries.get(transferId)?.job;
  }

  isRunning(transferId: string): boolean {
    return this.#entries.get(transferId)?.state === "running";
  }

  completion(transferId: string): Promise<void> | undefined {
    return this.#entries.get(transferId)?.completion.promise;
  }

  /**
   * Until it is `ready`, a job lets others go first. One that is stopped while it waits is run at once, without a slot: all
   * that is left for it is to clean up.
   */
  enqueue(job: TransferJob, run: () => Promise<void>, ready?: Promise<unknown>): Promise<void> {
    if (this.#entries.has(job.spec.id)) throw coreFailure("传输 ID 已在使用");
    const entry: Entry = { job, state: "queued", isReady: !ready, run, completion: Promise.withResolvers() };
    this.#entries.set(job.spec.id, entry);
    const start = () => {
      entry.isReady = true;
      this.#drain();
    };
    ready?.then(start, start);
    job.signal.addEventListener("abort", () => {
      if (entry.state !== "running") this.#start(entry, "stopping");
    });
    this.#append(entry);
    return entry.completion.promise;
  }

  /** Takes a waiting job out of the line; its completion stays pending. */
  pauseQueued(transferId: string): void {
    const entry = this.#entries.get(transferId);
    if (entry?.state !== "queued") return;
    entry.state = "paused";
    this.#waiting.delete(entry);
    entry.job.report({ status: "paused" });
  }

  /** Puts a job that was paused while it waited at the back of the line, and gives its completion. */
  resumeQueued(sessionId: string, transferId: string): Promise<void> | undefined {
    const entry = this.#entries.get(transferId);
    if (entry?.state !== "paused") return undefined;
    if (entry.job.spec.sessionId !== sessionId) throw coreFailure("传输记录不属于当前会话");
    this.#append(entry);
    return entry.completion.promise;
  }

  #append(entry: Entry): void {
    entry.state = "queued";
    this.#waiting.add(entry);
    entry.job.report({ status: "queued", startedAt: Date.now() });
    this.#drain();
  }

  #drain(): void {
    for (const entry of this.#waiting) {
      if (this.#running >= this.#concurrency) return;
      if (entry.isReady) this.#start(entry, "running");
    }
  }

  #start(entry: Entry, state: "running" | "stopping"): void {
    const slots = state === "running" ? 1 : 0;
    entry.state = state;
    this.#waiting.delete(entry);
    this.#running += slots;
    const finish = () => {
      this.#entries.delete(entry.job.spec.id);
      this.#running -= slots;
      this.#drain();
    };
    entry.completion.resolve(entry.run().finally(finish));
  }
}
