/*
 * Keeps quick commands and their groups in one JSON file. Saves go through the file's `change`,
 * where the caller's list is merged with the content of that moment. With a `before`, what others
 * have stored since the caller read his list can survive; without it his list replaces theirs.
 */
import type { JsonRecord } from "../../bridge/json.ts";
import {
  type QuickCommand,
  type QuickCommandGroup,
  quickCommandGroupSchema,
  quickCommandSchema,
} from "../../bridge/records/quick-commands.ts";
import type { JsonStore } from "../utils/json-store.ts";
import { mergeSavedList } from "./merge-saved.ts";

/** The commands are written by their ids; a plain list of them is read as well. */
export const QUICK_COMMAND_FILE_KINDS = { commands: "record or list", groups: "list" } as const;

/** The saved commands and their groups. A `before` is the list from which the caller made his. */
export class QuickCmdStore {
  readonly #file: JsonStore;

  constructor(file: JsonStore) {
    this.#file = file;
  }

  async getAll(): Promise<QuickCommand[]> {
    return readCommands(this.#file.read());
  }

  async getGroups(): Promise<QuickCommandGroup[]> {
    return readGroups(this.#file.read());
  }

  async saveCommands(commands: QuickCommand[], before?: QuickCommand[]): Promise<void> {
    await this.#file.change((content) => writeCommands(content, commands, before));
  }

  async saveAll(
    commands: QuickCommand[],
    groups: QuickCommandGroup[],
    before: { commands?: QuickCommand[]; groups?: QuickCommandGroup[] } = {},
  ): Promise<void> {
    // Both lists change in one step, so that the new commands are not written without their
    // groups.
    await this.#file.change((content) => {
      writeCommands(content, commands, before.commands);
      content.groups = mergeSavedList(quickCommandGroupSchema, before.groups, groups, readGroups(content));
    });
  }
}

/**
 * `Object.values` takes a record and a plain list alike; a missing entry gives an empty list.
 */
const readCommands = (content: JsonRecord) => Object.values(content.commands ?? {}) as QuickCommand[];
const readGroups = (content: JsonRecord) => (content.groups ?? []) as QuickCommandGroup[];

function writeCommands(content: JsonRecord, commands: QuickCommand[], before: QuickCommand[] | undefined): void {
  const saved = mergeSavedList(quickCommandSchema, before, commands, readCommands(content));
  // A plain list turns into a record at the first save: `[{ id: "a" }]` becomes `{ a: { id: "a" }
  // }`.
  content.commands = Object.fromEntries(saved.map((command) => [command.id, command]));
}
