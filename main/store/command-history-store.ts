import { isRecord } from "../../bridge/json.ts";
import { MAX_STORED_COMMANDS } from "../../bridge/limits.ts";
import type { CommandHistoryEntry } from "../../bridge/records/command-history.ts";
import { isSensitiveCommand } from "../../bridge/sensitive-commands.ts";
import { JsonFile } from "../utils/json-file.ts";
import { setAside } from "../utils/set-aside.ts";

/**
 * The commands that the user typed, shared by every window, oldest first. A command that carries a secret stays out.
 */
export class CommandHistoryStore {
  readonly #locate: () => string;
  #file: JsonFile | undefined;
  #entries: CommandHistoryEntry[] | undefined;

  /** The file's path is asked for when the history is first used. */
  constructor(locate: () => string) {
    this.#locate = locate;
  }

  async getAll(): Promise<CommandHistoryEntry[]> {
    return [...this.#load()];
  }

  /** A command typed again in the same session moves to its new time. */
  async appendAll(items: CommandHistoryEntry[]): Promise<void> {
    const entries = [...this.#load()];
    for (const item of normalize(items)) {
      if (isSensitiveCommand(item.cmd)) continue;
      const earlier = entries.findIndex(({ cmd, sessionId }) => cmd === item.cmd && sessionId === item.sessionId);
      if (earlier >= 0) entries.splice(earlier, 1);
      entries.push(item);
    }
    await this.#replace(normalize(entries.sort((one, other) => one.time - other.time)));
  }

  async saveAll(items: CommandHistoryEntry[]): Promise<void> {
    await this.#replace(normalize(items).filter(({ cmd }) => !isSensitiveCommand(cmd)));
  }

  /** Removes a command from every session. */
  async removeByCommand(command: string): Promise<void> {
    await this.#replace(this.#load().filter(({ cmd }) => cmd !== command));
  }

  async clear(): Promise<void> {
    await this.#replace([]);
  }

  /** The list in memory keeps a change that could not be written; the next write takes it along. */
  async #replace(entries: CommandHistoryEntry[]): Promise<void> {
    this.#load(); // sets a damaged file aside before anything replaces it
    this.#entries = entries;
    await this.#opened.write({ history: entries });
  }

  #load(): CommandHistoryEntry[] {
    this.#entries ??= normalize(this.#readFile());
    return this.#entries;
  }

  #readFile(): unknown {
    const isHistory = (value: unknown) => Array.isArray(value) || (isRecord(value) && Array.isArray(value.history));
    try {
      const value = this.#opened.read(isHistory);
      return isRecord(value) ? value.history : value;
    } catch {
      // New commands must still be stored, so a file that cannot be read is replaced by a new one.
      setAside(this.#opened.path);
      return undefined;
    }
  }

  get #opened(): JsonFile {
    this.#file ??= new JsonFile(this.#locate(), 0);
    return this.#file;
  }
}

/** The well-formed entries, at most the last thousand. */
function normalize(list: unknown): CommandHistoryEntry[] {
  return Array.isArray(list) ? list.filter(isEntry).slice(-MAX_STORED_COMMANDS) : [];
}

const isEntry = (value: unknown): value is CommandHistoryEntry =>
  isRecord(value) &&
  [value.cmd, value.sessionId, value.sessionName].every((text) => typeof text === "string") &&
  typeof value.time === "number";
