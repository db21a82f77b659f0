import { coreFailure, textForUser } from "../../bridge/error-kinds.ts";
import type { TransferItem } from "../../bridge/records/transfers.ts";
import { sessionUnavailableError } from "../ssh/lost-session.ts";

export interface TransferSpec
  extends Pick<TransferItem, "id" | "sessionId" | "localPath" | "remotePath" | "filename" | "direction" | "size"> {
  entryType: "file" | "directory";
  packed: boolean;
  /** The saved connection of the session, kept because a lost session no longer tells it. */
  connectionId: string | undefined;
  /** Bytes that an earlier run has moved. */
  resumeOffset?: number;
}

/** Where the snapshots of a job go. */
export interface TransferListener {
  onProgress(item: TransferItem): void;
  /** Announces rows of a folder's files. Completes when the page can take more. */
  onBatchFiles(items: TransferItem[]): Promise<void>;
}

export type TerminationReason = "pause" | "cancel" | "disconnect";

const STOP_ERRORS: Record<TerminationReason, () => Error> = {
  pause: () => coreFailure("传输已暂停", { kind: "paused" }),
  cancel: () => coreFailure("传输已取消", { kind: "cancelled" }),
  disconnect: () => sessionUnavailableError("连接已断开"),
};
const STOP_STATUSES = { pause: "paused", cancel: "cancelled", disconnect: "failed" } as const;

/** One run of an upload or download: what it is, what its row shows, and whether it was told to stop. */
export class TransferJob {
  readonly spec: TransferSpec;
  readonly listener: TransferListener;
  readonly #abortController = new AbortController();
  #stopReason: TerminationReason | undefined;
  #item: TransferItem;

  constructor(spec: TransferSpec, listener: TransferListener) {
    this.spec = spec;
    this.listener = listener;
    const { connectionId: _, ...shown } = spec;
    const transferred = spec.resumeOffset ?? 0;
    this.#item = { ...shown, transferred, status: "queued", speed: 0, canResume: this.isResumable };
  }

  get isResumable(): boolean {
    return this.spec.entryType === "file";
  }

  get stopReason(): TerminationReason | undefined {
    return this.#stopReason;
  }

  get signal(): AbortSignal {
    return this.#abortController.signal;
  }

  /** The first reason holds, except that a transfer on its way to a pause can still be cancelled. */
  stop(reason: TerminationReason): void {
    if (!this.#stopReason || (this.#stopReason === "pause" && reason === "cancel")) this.#stopReason = reason;
    this.#abortController.abort(STOP_ERRORS[reason]());
  }

  /** Adds what only a look at the disk has told. */
  describe(source: Pick<TransferSpec, "entryType" | "size">): void {
    if (this.signal.aborted) return;
    Object.assign(this.spec, source);
    this.report({ ...source, canResume: this.isResumable });
  }

  /** Changes the job's row and sends all of it. */
  report(changes: Partial<TransferItem>): void {
    this.#item = { ...this.#item, ...changes };
    this.listener.onProgress(this.#item);
  }

  complete(changes: Partial<TransferItem>): void {
    this.report({ ...changes, status: "completed", speed: 0, canResume: false, completedAt: Date.now() });
  }

  /** Sends the last snapshot of a run that did not complete, and gives the error that the job ends with. */
  fail(cause: unknown, canResume: boolean): unknown {
    // With nothing to continue from, a paused row could never be resumed.
    const reason = this.#stopReason === "pause" && !canResume ? undefined : this.#stopReason;
    const error = reason ? STOP_ERRORS[reason]() : cause;
    const status = reason ? STOP_STATUSES[reason] : "failed";
    this.report({ status, speed: 0, canResume, ...(status === "failed" && { error: textForUser(error) }) });
    return error;
  }
}
