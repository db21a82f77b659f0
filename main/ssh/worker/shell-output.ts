import type { Readable } from "node:stream";
import type { Charset } from "./charset.ts";

/** A flood comes in hundreds of thousands of pieces; the core and the page work best with few of this size. */
const PIECE_LENGTH = 64 * 1024;
const BATCH_DELAY_MS = 4;
/** Who presses Ctrl+C in a flood still sees all that was buffered, so the buffer is small. */
const MAX_BUFFERED_LENGTH = 64 * 1024;
/** So much may be in flight to the core, which may be busy with something else. */
const MAX_IN_FLIGHT_LENGTH = 256 * 1024;

/**
 * Takes a shell's output to the core: at once while somebody types, in large pieces when much comes at a time.
 *
 * While it is paused, or the core lags behind, it holds the output, and soon it stops reading, so that the server has
 * to wait.
 */
export class ShellOutput {
  readonly #source: Readable;
  readonly #charset: Charset;
  readonly #send: (text: string) => void;
  #waiting: Buffer[] = [];
  #waitingLength = 0;
  #timer: NodeJS.Timeout | undefined;
  #sentAt = 0;
  /** Sent, and not yet acknowledged by the core. */
  #inFlightLength = 0;
  #maxInFlightLength = MAX_IN_FLIGHT_LENGTH;
  #isPaused = false;
  #resumed: (() => void)[] = [];

  constructor(source: Readable, charset: Charset, send: (text: string) => void) {
    this.#source = source;
    this.#charset = charset;
    this.#send = send;
    source.on("data", (bytes: Buffer) => this.#onData(bytes));
  }

  pause(): void {
    this.#isPaused = true;
  }

  resume(): void {
    this.#isPaused = false;
    this.#resumeReading();
    for (const resumed of this.#resumed.splice(0)) resumed();
  }

  /** The core is done with so many characters. */
  acknowledge(length: number): void {
    const wasHeld = this.#isHeld;
    this.#inFlightLength -= length;
    if (wasHeld) this.#resumeReading();
  }

  /** From now on nothing is held any more: the end of the shell waits for its last output. */
  flushAll(): void {
    this.#maxInFlightLength = Number.POSITIVE_INFINITY;
    this.resume();
  }

  /** Completes when all that came has been sent. What follows it, such as the message that the shell has ended, may go. */
  async finish(): Promise<void> {
    while (this.#isPaused) await new Promise<void>((resolve) => this.#resumed.push(resolve));
    this.flushAll();
    const rest = this.#charset.finish();
    if (rest) this.#send(rest);
  }

  get #isHeld(): boolean {
    return this.#isPaused || this.#inFlightLength >= this.#maxInFlightLength;
  }

  #resumeReading(): void {
    if (this.#isHeld) return;
    this.#flush();
    this.#source.resume();
  }

  #onData(bytes: Buffer): void {
    this.#waiting.push(bytes);
    this.#waitingLength += bytes.length;
    if (this.#isHeld) {
      if (this.#waitingLength > MAX_BUFFERED_LENGTH) this.#source.pause();
    } else if (this.#waitingLength >= PIECE_LENGTH || performance.now() - this.#sentAt > BATCH_DELAY_MS) {
      this.#flush();
    } else {
      this.#timer ??= setTimeout(() => this.#flush(), BATCH_DELAY_MS);
    }
  }

  #flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (this.#isHeld || this.#waitingLength === 0) return;
    const bytes = this.#waiting.length === 1 ? this.#waiting[0] : Buffer.concat(this.#waiting, this.#waitingLength);
    this.#waiting = [];
    this.#waitingLength = 0;
    this.#sentAt = performance.now();
    for (let start = 0; bytes && start < bytes.length; start += PIECE_LENGTH) {
      const text = this.#charset.decode(bytes.subarray(start, start + PIECE_LENGTH));
      this.#inFlightLength += text.length;
      if (text) this.#send(text);
    }
  }
}
