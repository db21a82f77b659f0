import { post } from "../messages.ts";

const REPORT_INTERVAL_MS = 200;
/** Shorter transfers say nothing about the speed of a line. */
const MEASURABLE_LENGTH = 1024 * 1024;

/** Counts the bytes of one transfer and regularly reports them to the core. */
export class Progress {
  readonly #type: "sftp-upload-progress" | "sftp-download-progress";
  readonly #id: number;
  readonly #startedAt = performance.now();
  #transferred: number;
  #contiguous = 0;
  #moved = 0;
  #reportedAt = this.#startedAt;

  constructor(direction: "upload" | "download", id: number, present: number) {
    this.#type = `sftp-${direction}-progress`;
    this.#id = id;
    this.#transferred = present;
  }

  add(length: number, contiguous = 0): void {
    this.#transferred += length;
    this.#moved += length;
    this.#contiguous = contiguous;
    if (performance.now() - this.#reportedAt >= REPORT_INTERVAL_MS) this.report();
  }

  /** Also called when a transfer stops, because a later attempt resumes from the last report. */
  report(): void {
    this.#reportedAt = performance.now();
    const [transferred, contiguous, speed] = [this.#transferred, this.#contiguous, this.#speed(this.#reportedAt)];
    post({ type: this.#type, id: this.#id, transferred, contiguous, speed });
  }

  finish(): void {
    if (this.#moved >= MEASURABLE_LENGTH) post({ type: "sftp-link-speed", bps: this.#speed(performance.now()) });
  }

  #speed(now: number): number {
    return Math.round((this.#moved / Math.max(1, now - this.#startedAt)) * 1000);
  }
}
