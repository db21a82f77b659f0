import { readFileSync } from "node:fs";
import { realpath } from "node:fs/promises";
import { removeAbandonedWrites, replaceFile } from "./replace-file.ts";
import { setAside } from "./set-aside.ts";

const unfinishedWrites = new Set<Promise<void>>();

/**
 * Completes when all pending writes of all files have succeeded or failed. The application waits for it before it
 * quits.
 */
export async function allFilesWritten(): Promise<void> {
  while (unfinishedWrites.size > 0) await Promise.allSettled(unfinishedWrites);
}

/**
 * A file that contains one JSON value. `read` returns a new value as soon as `write` was called, even before it is on
 * disk. Writing is asynchronous, so a busy disk does not block the terminals. Values that are passed during a write are
 * combined into the next one.
 */
export class JsonFile {
  readonly path: string;
  readonly #indentation: number;
  /**
   * The latest value, until it has been written to disk. It is an object, so that two values with the same text can be
   * told apart.
   */
  #unwritten: { text: string } | undefined;
  #running: Promise<void> = Promise.resolve();
  #waiting: Promise<void> | undefined;

  constructor(path: string, indentation = 2) {
    this.path = path;
    this.#indentation = indentation;
    void removeAbandonedWrites(path);
  }

  /**
   * Returns the file's value, or undefined if there is no file. A file that is not valid JSON, or whose value `isSound`
   * rejects, is renamed and then counts as missing. Fails if the file cannot be read, so that nobody takes it for
   * empty.
   */
  read(isSound: (value: unknown) => boolean): unknown {
    if (this.#unwritten !== undefined) return JSON.parse(this.#unwritten.text);
    let text: string;
    try {
      text = readFileSync(this.path, "utf8");
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
      throw error;
    }
    try {
      const value: unknown = JSON.parse(text.replace(/^\uFEFF/, ""));
      if (isSound(value)) return value;
    } catch {
      // Invalid JSON is handled below, like an invalid value.
    }
    setAside(this.path);
    return undefined;
  }

  /**
   * Completes when this value or a later one has been written to disk. If the write fails, the file keeps its old
   * content.
   */
  write(value: unknown): Promise<void> {
    this.#unwritten = { text: JSON.stringify(value, undefined, this.#indentation) };
    this.#waiting ??= this.#writeAfter(this.#running);
    return this.#waiting;
  }

  #writeAfter(running: Promise<void>): Promise<void> {
    const write = running
      .catch(() => {}) // the callers of that write have received the failure
      .then(async () => {
        this.#running = write;
        this.#waiting = undefined;
        const newest = this.#unwritten;
        if (!newest) return;
        try {
          // A user who keeps the file elsewhere, with a link to it here, goes on doing so.
          const file = await realpath(this.path).catch(() => this.path);
          await replaceFile(file, newest.text);
        } finally {
          if (this.#unwritten === newest) this.#unwritten = undefined;
        }
      });
    unfinishedWrites.add(write);
    write.then(
      () => unfinishedWrites.delete(write),
      () => unfinishedWrites.delete(write),
    );
    return write;
  }
}
