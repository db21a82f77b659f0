import type { Readable } from "node:stream";
import type { Charset } from "./charset.ts";

/**
 * Large amounts of output arrive in very many small chunks. The core and the page are fastest with a few pieces of this
 * size.
 */
const PIECE_LENGTH = 64 * 1024;
const BATCH_DELAY_MS = 4;
/** After Ctrl+C, the terminal still shows all output that is buffered, so this must be little. */
const MAX_BUFFERED_LENGTH = 64 * 1024;
/** How much may be in flight to the core, which may be busy with something else. */
const MAX_IN_FLIGHT_LENGTH = 256 * 1024;

/**
 * Sends a shell's output to the core: at once while the user types, and in large pieces when there is much of it.
 *
 * While the output is paused or the core lags behind, this buffers a little and then stops reading, so that the server
 * has to wait.
 */
export class ShellOutput {
  readonly #source: Readable;
  readonly #charset: Charset;
  readonly #send: (text: string) => void;
  #waiting: Buffer[] = [];
  #waitingLength = 0;
  #timer: NodeJS.Timeout | undefined;
  #sentAt = 0;
  /** What was sent and has not been acknowledged by the core yet. */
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

  /** The core has processed `length` characters. */
  acknowledge(length: number): void {
    const wasHeld = this.#isHeld;
    this.#inFlightLength -= length;
    if (wasHeld) this.#resumeReading();
  }

  /**
   * Sends all output without waiting for acknowledgements from now on. Used at the end of the session, which is
   * reported only after its last output.
   */
  flushAll(): void {
    this.#maxInFlightLength = Number.POSITIVE_INFINITY;
    this.resume();
  }

  /** Resolves when all output has been sent, so that the end of the shell can be reported after it. */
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
