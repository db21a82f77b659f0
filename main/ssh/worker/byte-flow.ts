import type { Readable } from "node:stream";
import type { Bytes } from "../protocol.ts";

/**
 * Passes a stream on in order, all that has gathered since the last time in one piece. While it is paused it reads
 * nothing, and the server has to wait.
 */
export class ByteFlow {
  /** Completes after the last piece. */
  readonly ended: Promise<void>;
  readonly #source: Readable;
  readonly #send: (bytes: Bytes) => void;
  #isPaused = false;

  constructor(source: Readable, send: (bytes: Bytes) => void) {
    this.#source = source;
    this.#send = send;
    this.ended = new Promise((resolve, reject) => {
      source.once("end", resolve);
      source.once("error", reject);
    });
    source.on("readable", () => this.#read());
  }

  pause(): void {
    this.#isPaused = true;
  }

  resume(): void {
    this.#isPaused = false;
    this.#read();
  }

  #read(): void {
    while (!this.#isPaused) {
      const bytes: Buffer | null = this.#source.read();
      if (!bytes) return;
      this.#send(ownBytes(bytes));
    }
  }
}

/** The library's buffers share memory with whatever else has arrived; only a buffer of its own can be handed over. */
function ownBytes(bytes: Buffer): Bytes {
  const { buffer } = bytes;
  const isWhole = buffer instanceof ArrayBuffer && buffer.byteLength === bytes.length;
  return isWhole ? new Uint8Array(buffer) : new Uint8Array(bytes);
}
