import type { ConnectionConfig, ConnectionFolder } from "../../bridge/records/connections.ts";
import type { QuickCommand, QuickCommandGroup } from "../../bridge/records/quick-commands.ts";
import type { AppSettings, ColorScheme } from "../../bridge/records/settings.ts";
import { KeyedQueues } from "../utils/serial-queue.ts";

/** The values that pages read whole and save whole. */
export interface SharedValues {
  connections: ConnectionConfig[];
  folders: ConnectionFolder[];
  settings: AppSettings;
  quickCommands: QuickCommand[];
  quickCommandGroups: QuickCommandGroup[];
  colorSchemes: ColorScheme[];
}

/** What one page holds of the stored values: what it last got, or last saved. A value it has not read yet is missing. */
export type PageCopy = Partial<SharedValues>;

/**
 * Remembers what each page holds. A page saves from a copy that may be old; only by this can the core tell what the page
 * itself has changed, and leave alone what others have stored meanwhile.
 */
export class PageCopies {
  readonly #copies = new Map<number, PageCopy>();
  readonly #queues = new KeyedQueues();

  /**
   * Runs what a page asks for in the order in which it asked. The copy that the task gets is the page's own to change;
   * when the task fails, the page's copy stays as it was.
   */
  async run<Result>(pageId: number, task: (copy: PageCopy) => Promise<Result>): Promise<Result> {
    return this.#queues.run(String(pageId), async () => {
      const copy = { ...this.#copies.get(pageId) };
      const result = await task(copy);
      this.#copies.set(pageId, copy);
      return result;
    });
  }

  forgetPage(pageId: number): void {
    // After whatever the page has asked for last.
    void this.#queues.run(String(pageId), () => this.#copies.delete(pageId));
  }
}
