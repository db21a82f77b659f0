import path from "node:path/posix";
import type { TransferItem } from "../../../bridge/records/transfers.ts";
import { inGroups } from "../in-groups.ts";
import { type Remarks, type TransferJob, withRemarks } from "../transfer-job.ts";
import type { BatchListener } from "./batch.ts";
import type { BatchTransferFile } from "./trees.ts";
import { unfinishedFiles } from "./unfinished-files.ts";

const ROWS_PER_ANNOUNCEMENT = 50;

/** Shows the current phase of a folder job in place of the folder's name, until its files have rows of their own. */
export function showPhase(job: TransferJob, filename: string, transferred = 0, size = 0): void {
  job.report({ status: "transferring", filename, transferred, size });
}

/** Returns a function that runs at most once per interval and ignores all other calls. */
export function throttled<Args extends unknown[]>(intervalMs: number, run: (...args: Args) => void) {
  let lastRunAt = Number.NEGATIVE_INFINITY;
  return (...args: Args): void => {
    if (performance.now() - lastRunAt < intervalMs) return;
    lastRunAt = performance.now();
    run(...args);
  };
}

/**
 * Manages the rows of the files in a folder job. The folder's own row counts the completed files, and is hidden until the
 * job is stopped.
 */
export class FolderRows implements BatchListener {
  readonly #job: TransferJob;
  readonly #indexes = new Map<BatchTransferFile, number>();
  readonly #announcements: Promise<void>[] = [];
  readonly failed = new Set<BatchTransferFile>();
  completed = 0;

  constructor(job: TransferJob) {
    this.#job = job;
  }

  /**
   * Sends the rows to the page in groups, each after the page has processed the one before. The files of a group can be
   * transferred as soon as it has been sent.
   */
  announce(files: BatchTransferFile[]): void {
    const job = this.#job;
    let sent = Promise.resolve();
    for (const group of inGroups(files, ROWS_PER_ANNOUNCEMENT)) {
      sent = sent.then(() => this.#announceGroup(group));
      this.#announcements.push(sent);
      for (const file of group) this.#indexes.set(file, this.#indexes.size);
    }
    if (files.length > 0) job.report({ filename: job.spec.filename, size: files.length, transferred: 0, hidden: true });
  }

  /** Completes when the page has the file's row. */
  async whenAnnounced(file: BatchTransferFile): Promise<void> {
    await this.#announcements[Math.floor((this.#indexes.get(file) ?? 0) / ROWS_PER_ANNOUNCEMENT)];
  }

  async #announceGroup(group: BatchTransferFile[]): Promise<void> {
    if (this.#job.signal.aborted) return;
    await this.#job.listener.onBatchFiles(group.map((file) => this.#row(file, { status: "queued" })));
  }

  onProgress(file: BatchTransferFile, transferred: number, speed: number): void {
    if (this.#job.signal.aborted) return;
    this.#job.listener.onProgress(this.#row(file, { status: "transferring", transferred, speed }));
  }

  onDone(file: BatchTransferFile, error?: string, remarks: Remarks = []): void {
    const { listener, signal } = this.#job;
    if (signal.aborted) return;
    if (error !== undefined) {
      this.failed.add(file);
      listener.onProgress(this.#row(file, { status: "failed", error }));
      return;
    }
    this.failed.delete(file);
    this.completed += 1;
    listener.onProgress(this.#row(file, { status: "completed", transferred: file.size, ...withRemarks(remarks) }));
    this.#reportCount(file);
  }

  /** In place of its files, whose rows go. */
  showFolder(): void {
    this.#job.report({ filename: this.#job.spec.filename, transferred: this.completed, hidden: false });
  }

  readonly #reportCount = throttled(300, ({ remotePath }: BatchTransferFile) => {
    const isUpload = this.#job.spec.direction === "upload";
    const filename = isUpload ? path.basename(remotePath) : `完成 ${this.completed}/${this.#indexes.size}`;
    this.#job.report({ filename, transferred: this.completed });
  });

  #row(file: BatchTransferFile, state: Pick<TransferItem, "status"> & Partial<TransferItem>): TransferItem {
    const { id, sessionId, direction } = this.#job.spec;
    const { localPath, remotePath, size, seenTarget } = file;
    return {
      id: `${id}:${this.#indexes.get(file)}`,
      sessionId,
      localPath,
      remotePath,
      filename: path.basename(remotePath),
      size,
      direction,
      transferred: 0,
      speed: 0,
      ...(state.status === "failed" && { seenTarget }),
      ...state,
    };
  }
}

/**
 * Runs the body of a folder job. If single files fail, their rows show the reason. After any other failure, and when
 * the job is stopped, the folder's own row is shown again.
 */
export async function runFolderJob(job: TransferJob, body: (rows: FolderRows) => Promise<void>): Promise<void> {
  const rows = new FolderRows(job);
  job.report({ status: "transferring", startedAt: Date.now() });
  job.signal.addEventListener("abort", () => rows.showFolder());
  const unfinished = await unfinishedFiles(job.spec).record();
  try {
    await body(rows);
  } catch (error) {
    if (job.signal.aborted || rows.failed.size === 0) rows.showFolder();
    else job.report({ filename: `失败 ${rows.failed.size} 项`, transferred: rows.completed });
    throw error;
  } finally {
    unfinished.drop();
  }
}
