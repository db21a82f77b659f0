import { isRecord, type JsonRecord } from "../../bridge/json.ts";
import { JsonFile } from "./json-file.ts";
import { keepBeforeRepair } from "./set-aside.ts";

export interface JsonStoreOptions {
  /** Default values for top-level keys. Missing ones are added to the file when the store is first read. */
  defaults?: Readonly<JsonRecord>;
  /** The expected type of top-level keys. A value of another type counts as missing, and a copy of the file is kept. */
  kinds?: Readonly<Record<string, Kind>>;
  /** Called after each change that is on disk. */
  onChange?(): void;
}

type Kind = "record" | "list" | "record or list";

const isOfKind = (value: unknown, kind: Kind): boolean =>
  Array.isArray(value) ? kind !== "record" : isRecord(value) && kind !== "list";

/** A JSON object in its own file, which is read and written by top-level keys. */
export class JsonStore {
  readonly #locate: () => string;
  readonly #defaults: Readonly<JsonRecord>;
  readonly #kinds: [key: string, kind: Kind][];
  readonly #onChange: () => void;
  #file: JsonFile | undefined;
  #losesContent = false;

  /** `locate` is called, and the file is created, only when the store is first used. */
  constructor(locate: () => string, { defaults = {}, kinds = {}, onChange = () => {} }: JsonStoreOptions = {}) {
    this.#locate = locate;
    this.#defaults = defaults;
    this.#kinds = Object.entries(kinds);
    this.#onChange = onChange;
  }

  get #opened(): JsonFile {
    this.#file ??= new JsonFile(this.#locate());
    return this.#file;
  }

  get path(): string {
    return this.#opened.path;
  }

  /** Returns a copy of the current content, with defaults for missing keys. */
  read(): JsonRecord {
    const content = (this.#opened.read(isRecord) ?? {}) as JsonRecord;
    for (const [key, kind] of this.#kinds) {
      if (content[key] === undefined || isOfKind(content[key], kind)) continue;
      delete content[key];
      this.#losesContent = true;
    }
    if (Object.keys(this.#defaults).every((key) => Object.hasOwn(content, key))) return content;
    const completed = { ...structuredClone(this.#defaults), ...content };
    // A failed write does not matter here, because the next read adds the same defaults.
    this.write(completed).catch(() => {});
    return completed;
  }

  /**
   * Replaces the content, and completes when it has been written to disk. The new content must come from a `read`
   * without an `await` in between; otherwise it could undo other changes.
   */
  async write(content: JsonRecord): Promise<void> {
    if (this.#losesContent) keepBeforeRepair(this.path);
    this.#losesContent = false;
    await this.#opened.write(content);
  }

  /**
   * Changes the content without an `await` in between, so that no other change is lost. Completes when it has been
   * written to disk. If `edit` returns false, the file is not changed.
   */
  async change(edit: (content: JsonRecord) => unknown): Promise<void> {
    const content = this.read();
    if (edit(content) === false) return;
    await this.write(content);
    this.#onChange();
  }
}
