import { post } from "../messages.ts";

const REPORT_INTERVAL_MS = 200;

/** Counts the bytes of one transfer and regularly reports them to the core. */
export class Progress {
  readonly #type: "sftp-upload-progress" | "sftp-download-progress";
  readonly #id: number;
  readonly #startedAt = performance.now();
  #transferred: number;
  #contiguous = 0;
  #moved = 0;
  #reportedAt = this.#startedAt;
  /** The next report, if bytes have arrived since the last one. */
  #due: NodeJS.Timeout | undefined;
  #hasEnded = false;

  constructor(direction: "upload" | "download", id: number, present: number) {
    this.#type = `sftp-${direction}-progress`;
    this.#id = id;
    this.#transferred = present;
  }

  add(length: number, contiguous = 0): void {
    this.#transferred += length;
    this.#moved += length;
    this.#contiguous = contiguous;
    const elapsed = performance.now() - this.#reportedAt;
    if (elapsed >= REPORT_INTERVAL_MS) this.report();
    else if (!this.#hasEnded) this.#due ??= setTimeout(() => this.report(), REPORT_INTERVAL_MS - elapsed);
  }

  /** Also called when a transfer stops, because a later attempt resumes from the last report. */
  report(): void {
    clearTimeout(this.#due);
    this.#due = undefined;
    this.#reportedAt = performance.now();
    const speed = Math.round((this.#moved / Math.max(1, this.#reportedAt - this.#startedAt)) * 1000);
    post({ type: this.#type, id: this.#id, transferred: this.#transferred, contiguous: this.#contiguous, speed });
  }

  /** Only `report` sends anything from now on. */
  end(): void {
    this.#hasEnded = true;
    clearTimeout(this.#due);
  }
}
