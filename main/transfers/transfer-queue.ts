import { coreFailure } from "../../bridge/error-kinds.ts";
import type { TransferJob } from "./transfer-job.ts";

interface Entry {
  job: TransferJob;
  state: "queued" | "paused" | "running" | "stopping";
  isReady: boolean;
  run(): Promise<void>;
  completion: PromiseWithResolvers<void>;
}

/**
 * Runs a limited number of jobs at a time, in the order in which they were added. All sessions and windows share it.
 */
export class TransferCoordinator {
  readonly #concurrency: number;
  readonly #entries = new Map<string, Entry>();
  readonly #waiting = new Set<Entry>();
  #running = 0;

  constructor(concurrency = 3) {
    this.#concurrency = concurrency;
  }

  /** The number of jobs that are queued, paused in the queue, or running. */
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
   * Adds a job, which starts only after `ready` has settled; until then, jobs behind it may start first. A job that is
   * stopped while it is queued runs immediately and without a slot, because it only has to clean up.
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

  /** Pauses a queued job. Its completion stays pending. */
  pauseQueued(transferId: string): void {
    const entry = this.#entries.get(transferId);
    if (entry?.state !== "queued") return;
    entry.state = "paused";
    this.#waiting.delete(entry);
    entry.job.report({ status: "paused" });
  }

  /** Moves a job that was paused in the queue to the end of the queue, and returns its completion. */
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
