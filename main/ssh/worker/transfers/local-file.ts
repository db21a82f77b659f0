import { close, constants, fstat, open, read, writev } from "node:fs";
import { promisify } from "node:util";
import { sourceChanged } from "./source-changed.ts";

const openFile = promisify(open);
const closeFile = promisify(close);
const statFile = promisify(fstat);

interface Write {
  position: number;
  bytes: Buffer;
  resolve(): void;
  reject(error: unknown): void;
}

/** The local end of a transfer. */
export class LocalFile {
  /** How much there is to read. */
  readonly size: number;
  readonly #descriptor: number;
  readonly #writes = new Map<number, Write>();
  #running = 0;
  #isWriting = false;
  #closed: (() => void) | undefined;

  private constructor(descriptor: number, size: number) {
    this.#descriptor = descriptor;
    this.size = size;
  }

  /** So much of it is read; without a size, what it holds now. */
  static async toRead(path: string, { size, hasListedSize }: { size?: number; hasListedSize?: boolean }) {
    const descriptor = await openFile(path, "r");
    if (size !== undefined && !hasListedSize) return new LocalFile(descriptor, size);
    const file = new LocalFile(descriptor, (await statFile(descriptor)).size);
    if (size === undefined || file.size === size) return file;
    await file.close();
    throw sourceChanged("The local file has another size by now");
  }

  static async toWrite(path: string, { keepsContent = false, mode = 0o666 } = {}): Promise<LocalFile> {
    const { O_WRONLY, O_CREAT, O_TRUNC } = constants;
    return new LocalFile(await openFile(path, O_WRONLY | O_CREAT | (keepsContent ? 0 : O_TRUNC), mode), 0);
  }

  /** Waits for what the system is doing with the file, and drops what has not begun. */
  async close(): Promise<void> {
    const unused = [...this.#writes.values()];
    this.#writes.clear();
    for (const { reject } of unused) reject(new Error("The file was closed"));
    await new Promise<void>((resolve) => {
      this.#closed = resolve;
      if (this.#running === 0) resolve();
    });
    await closeFile(this.#descriptor);
  }

  /** Fills the buffer; a file that has become shorter is an error. */
  async read(bytes: Buffer, position: number): Promise<void> {
    for (let done = 0; done < bytes.length; ) {
      const count = await new Promise<number>((resolve, reject) => {
        this.#begin();
        read(this.#descriptor, bytes, done, bytes.length - done, position + done, (error, length) => {
          this.#finish();
          if (error) reject(error);
          else resolve(length);
        });
      });
      if (count === 0) throw sourceChanged("The local file became shorter while it was read");
      done += count;
    }
  }

  /** Completes when the bytes are in the file. Writes that lie side by side go together, and one at a time. */
  write(bytes: Buffer, position: number): Promise<void> {
    return new Promise((resolve, reject) => {
      if (this.#closed) throw new Error("The file was closed");
      this.#writes.set(position, { position, bytes, resolve, reject });
      if (!this.#isWriting) this.#writeNext();
    });
  }

  #writeNext(): void {
    const run = this.#takeRun();
    const [first] = run;
    this.#isWriting = first !== undefined;
    if (!first) return;
    this.#begin();
    const buffers = run.map(({ bytes }) => bytes);
    writeAll(this.#descriptor, buffers, first.position, (error) => {
      this.#finish();
      for (const write of run) {
        if (error) write.reject(error);
        else write.resolve();
      }
      this.#writeNext();
    });
  }

  /** The waiting writes from the lowest position on, as far as they follow each other without a gap. */
  #takeRun(): Write[] {
    const run: Write[] = [];
    let position = Math.min(...this.#writes.keys());
    for (let next = this.#writes.get(position); next; next = this.#writes.get(position)) {
      this.#writes.delete(position);
      run.push(next);
      position += next.bytes.length;
    }
    return run;
  }

  #begin(): void {
    if (this.#closed) throw new Error("The file was closed");
    this.#running += 1;
  }

  #finish(): void {
    this.#running -= 1;
    if (this.#running === 0) this.#closed?.();
  }
}

function writeAll(descriptor: number, buffers: Buffer[], position: number, done: (error: Error | null) => void): void {
  const length = buffers.reduce((sum, { length }) => sum + length, 0);
  writev(descriptor, buffers, position, (error, written) => {
    if (error || written === length) return done(error);
    // Part of it went in, as on a disk that is nearly full: the next attempt names the reason.
    writeAll(descriptor, [Buffer.concat(buffers).subarray(written)], position + written, done);
  });
}
