import { post } from "../messages.ts";

const REPORT_INTERVAL_MS = 200;
/** Small transfers say nothing about a line. */
const MEASURABLE_LENGTH = 1024 * 1024;

/** Counts the bytes of one transfer and notifies the core from time to time. */
export class Progress {
  readonly #type: "sftp-upload-progress" | "sftp-download-progress";
  readonly #id: number;
  readonly #startedAt = performance.now();
  #transferred: number;
  #moved = 0;
  #reportedAt = this.#startedAt;

  constructor(direction: "upload" | "download", id: number, present: number) {
    this.#type = `sftp-${direction}-progress`;
    this.#id = id;
    this.#transferred = present;
  }

  add(length: number): void {
    this.#transferred += length;
    this.#moved += length;
    const now = performance.now();
    if (now - this.#reportedAt < REPORT_INTERVAL_MS) return;
    this.#reportedAt = now;
    post({ type: this.#type, id: this.#id, transferred: this.#transferred, speed: this.#speed(now) });
  }

  finish(): void {
    if (this.#moved >= MEASURABLE_LENGTH) post({ type: "sftp-link-speed", bps: this.#speed(performance.now()) });
  }

  #speed(now: number): number {
    return Math.round((this.#moved / Math.max(1, now - this.#startedAt)) * 1000);
  }
}
