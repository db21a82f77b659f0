import { isRecord, type JsonRecord } from "../../bridge/json.ts";
import { JsonFile } from "./json-file.ts";
import { keepBeforeRepair } from "./set-aside.ts";

export interface JsonStoreOptions {
  /** Top-level keys that a file without them is given when the store is first read. */
  defaults?: Readonly<JsonRecord>;
  /** What a top-level key has to hold. Anything else counts as missing, and a copy of the file is kept. */
  kinds?: Readonly<Record<string, Kind>>;
}

type Kind = "record" | "list" | "record or list";

const isOfKind = (value: unknown, kind: Kind): boolean =>
  Array.isArray(value) ? kind !== "record" : isRecord(value) && kind !== "list";

/** A JSON object in a file of its own, read and written by its top-level keys. */
export class JsonStore {
  readonly #locate: () => string;
  readonly #defaults: Readonly<JsonRecord>;
  readonly #kinds: [key: string, kind: Kind][];
  #file: JsonFile | undefined;
  #losesContent = false;

  /** The file's path is asked for, and the file made, when the store is first used. */
  constructor(locate: () => string, { defaults = {}, kinds = {} }: JsonStoreOptions = {}) {
    this.#locate = locate;
    this.#defaults = defaults;
    this.#kinds = Object.entries(kinds);
  }

  get #opened(): JsonFile {
    this.#file ??= new JsonFile(this.#locate());
    return this.#file;
  }

  get path(): string {
    return this.#opened.path;
  }

  /** A copy of the current content, completed by the defaults. */
  read(): JsonRecord {
    const content = (this.#opened.read(isRecord) ?? {}) as JsonRecord;
    for (const [key, kind] of this.#kinds) {
      if (content[key] === undefined || isOfKind(content[key], kind)) continue;
      delete content[key];
      this.#losesContent = true;
    }
    if (Object.keys(this.#defaults).every((key) => Object.hasOwn(content, key))) return content;
    const completed = { ...structuredClone(this.#defaults), ...content };
    // The defaults are the same at the next read, so nobody has to hear that they could not be written.
    this.write(completed).catch(() => {});
    return completed;
  }

  /**
   * Replaces the content, and completes when it is on the disk. It has to come from a `read` without any waiting in
   * between, or it would undo what others wrote meanwhile.
   */
  async write(content: JsonRecord): Promise<void> {
    if (this.#losesContent) keepBeforeRepair(this.path);
    this.#losesContent = false;
    await this.#opened.write(content);
  }

  /**
   * Changes the content in one step that no other change can come between, and completes when it is on the disk.
   * An edit that answers false leaves the file untouched.
   */
  async change(edit: (content: JsonRecord) => unknown): Promise<void> {
    const content = this.read();
    if (edit(content) !== false) await this.write(content);
  }
}
