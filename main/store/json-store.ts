import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { JsonFile } from "./json-file.ts";

export type JsonRecord = Record<string, unknown>;

export const isRecord = (value: unknown): value is JsonRecord =>
  typeof value === "object" && value !== null && !Array.isArray(value);

export interface JsonStoreOptions {
  directory: string;
  /** The file is the name followed by ".json". */
  name: string;
  /** Top-level keys that a file without them is given when the store is first read. */
  defaults?: Readonly<JsonRecord>;
}

/** A JSON object in a file of its own, read and written by its top-level keys. */
export class JsonStore {
  readonly #file: JsonFile;
  readonly #defaults: Readonly<JsonRecord>;

  /** Fails when the directory cannot be made. No file is made before the store is first used. */
  constructor({ directory, name, defaults = {} }: JsonStoreOptions) {
    mkdirSync(directory, { recursive: true });
    this.#file = new JsonFile(join(directory, `${name}.json`));
    this.#defaults = defaults;
  }

  get path(): string {
    return this.#file.path;
  }

  /** A copy of the current content, completed by the defaults. */
  read(): JsonRecord {
    const stored = (this.#file.read(isRecord) ?? {}) as JsonRecord;
    const missing = Object.keys(this.#defaults).filter((key) => !Object.hasOwn(stored, key));
    if (missing.length === 0) return stored;
    const completed = { ...structuredClone(this.#defaults), ...stored };
    // The defaults are the same at the next read, so nobody has to hear that they could not be written.
    this.#file.write(completed).catch(() => {});
    return completed;
  }

  /**
   * Changes the content in one step that no other change can come between, and completes when it is on the disk.
   * An edit that answers false leaves the file untouched.
   */
  async change(edit: (content: JsonRecord) => unknown): Promise<void> {
    const content = this.read();
    if (edit(content) !== false) await this.#file.write(content);
  }

  /** Writes the record's top-level keys; all others keep their values. */
  assign(record: object): Promise<void> {
    return this.change((content) => Object.assign(content, record));
  }
}
