import { coreFailure, textForUser } from "../../bridge/error-kinds.ts";
import type { TransferItem } from "../../bridge/records/transfers.ts";
import { sessionUnavailableError } from "../ssh/lost-session.ts";

export interface TransferSpec
  extends Pick<
    TransferItem,
    "id" | "sessionId" | "localPath" | "remotePath" | "filename" | "direction" | "size" | "seenTarget"
  > {
  entryType: "file" | "directory";
  packed: boolean;
  /** The session's saved connection. It is stored here because it cannot be looked up after the session has ended. */
  connectionId: string | undefined;
  /** The number of bytes that an earlier run has transferred. */
  resumeOffset?: number;
}

/** Receives a snapshot of a job's row, or of one of its files' rows, after each change. */
export interface TransferListener {
  onProgress(item: TransferItem): void;
  /** Adds rows for files of a folder. Completes when the page has caught up, so that more rows can be added. */
  onBatchFiles(items: TransferItem[]): Promise<void>;
}

/** What the user should know of a file that has arrived: sentences, or nothing. */
export type Remarks = readonly (string | undefined | false)[];

export function withRemarks(remarks: Remarks): Pick<TransferItem, "remarks"> {
  const told = remarks.filter((remark) => typeof remark === "string");
  return told.length > 0 ? { remarks: told } : {};
}

export type TerminationReason = "pause" | "cancel" | "disconnect" | "close";

const STOP_ERRORS: Record<TerminationReason, () => Error> = {
  pause: () => coreFailure("传输已暂停", { kind: "paused" }),
  cancel: () => coreFailure("传输已取消", { kind: "cancelled" }),
  disconnect: () => sessionUnavailableError("连接已断开"),
  close: () => sessionUnavailableError("session closed", "会话已关闭"),
};
/** After so long without progress, the last speed is not shown any more. */
const STANDSTILL_MS = 5000;
const STOP_STATUSES = { pause: "paused", cancel: "cancelled", disconnect: "failed", close: "failed" } as const;

/** One run of an upload or download, with the state of its row in the transfer list. */
export class TransferJob {
  readonly spec: TransferSpec;
  readonly listener: TransferListener;
  readonly #abortController = new AbortController();
  #stopReason: TerminationReason | undefined;
  #item: TransferItem;
  #hasFailed = false;
  #standstill: ReturnType<typeof setTimeout> | undefined;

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

  /** What a stopped job has left to do is known without a record: the files that are missing at the target. */
  get isIncremental(): boolean {
    return this.spec.entryType === "directory" && !this.spec.packed;
  }

  get stopReason(): TerminationReason | undefined {
    return this.#stopReason;
  }

  get signal(): AbortSignal {
    return this.#abortController.signal;
  }

  /** Only the first reason counts, except that a transfer can still be cancelled while it is being paused. */
  stop(reason: TerminationReason): void {
    if (!this.#stopReason || (this.#stopReason === "pause" && reason === "cancel")) this.#stopReason = reason;
    this.#abortController.abort(STOP_ERRORS[reason]());
  }

  /** Adds the details of an upload that are known once its source has been read from the disk. */
  describe(source: Pick<TransferSpec, "entryType" | "size">): void {
    if (this.signal.aborted) return;
    Object.assign(this.spec, source);
    this.report({ ...source, canResume: this.isResumable });
  }

  /** Changes the job's row and sends all of it. Has no effect after `fail`. */
  report(changes: Partial<TransferItem>): void {
    if (this.#hasFailed) return;
    this.#item = { ...this.#item, ...changes };
    this.listener.onProgress(this.#item);
    clearTimeout(this.#standstill);
    if (this.#item.speed > 0) this.#standstill = setTimeout(() => this.report({ speed: 0 }), STANDSTILL_MS).unref();
  }

  complete(changes: Partial<TransferItem>): void {
    this.report({ ...changes, status: "completed", speed: 0, canResume: false, completedAt: Date.now() });
  }

  /** Sends the last snapshot of a run that did not complete, and returns the error with which the job ends. */
  fail(cause: unknown, canResume: boolean): unknown {
    // A row that is shown as paused must be resumable.
    const reason = this.#stopReason === "pause" && !canResume ? undefined : this.#stopReason;
    const error = reason ? STOP_ERRORS[reason]() : cause;
    const status = reason ? STOP_STATUSES[reason] : "failed";
    this.report({ status, speed: 0, canResume, ...(status === "failed" && { error: textForUser(error) }) });
    this.#hasFailed = true;
    return error;
  }
}
