import { readFileSync } from "node:fs";
import { removeAbandonedWrites, replaceFile } from "./replace-file.ts";
import { setAside } from "./set-aside.ts";

const unfinishedWrites = new Set<Promise<void>>();

/** Completes when everything handed to any file has been written or has failed; the application waits for it to quit. */
export async function allFilesWritten(): Promise<void> {
  while (unfinishedWrites.size > 0) await Promise.allSettled(unfinishedWrites);
}

/**
 * One JSON value in one file. Reading sees at once what was handed over for writing. Writing never blocks the event
 * thread: a busy disk delays the answer to a save, not the terminals. What is handed over during a write goes out
 * together with the next one.
 */
export class JsonFile {
  readonly path: string;
  readonly #indentation: number;
  /** The newest value, until it is on the disk. Two of them may hold the same text, so they are told apart as objects. */
  #unwritten: { text: string } | undefined;
  #running: Promise<void> = Promise.resolve();
  #waiting: Promise<void> | undefined;

  constructor(path: string, indentation = 2) {
    this.path = path;
    this.#indentation = indentation;
    void removeAbandonedWrites(path);
  }

  /**
   * The file's value, or nothing when there is no file. A file that holds no JSON, or none that `isSound` accepts, is
   * set aside and counts as missing from then on. A file that cannot be read fails, so that nobody takes it for empty.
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
      // Handled below, as a value of the wrong kind is.
    }
    setAside(this.path);
    return undefined;
  }

  /** Completes when the value, or a later one, is on the disk. After a failure the file holds what it held before. */
  write(value: unknown): Promise<void> {
    this.#unwritten = { text: JSON.stringify(value, undefined, this.#indentation) };
    this.#waiting ??= this.#writeAfter(this.#running);
    return this.#waiting;
  }

  #writeAfter(running: Promise<void>): Promise<void> {
    const write = running
      .catch(() => {}) // reported to those who waited for it
      .then(async () => {
        this.#running = write;
        this.#waiting = undefined;
        const newest = this.#unwritten;
        if (!newest) return;
        try {
          await replaceFile(this.path, newest.text);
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
