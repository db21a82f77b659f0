import type { TestContext } from "node:test";
import type { QuickCommand, QuickCommandGroup } from "../../bridge/records/quick-commands.ts";
import type { SshSessionStatus } from "../../bridge/records/sessions.ts";
import { openTabs } from "./open-tabs.ts";
import { connection } from "./records.ts";
import { StandInCore } from "./stand-in-core.ts";
import { waitUntil } from "./wait.ts";

/**
 * `changes` is spread last and wins over the rest, the id too. Equal names give equal ids unless
 * it sets another.
 */
export const quickCommand = (name: string, groupId?: string, changes: Partial<QuickCommand> = {}): QuickCommand => ({
  id: `id of ${name}`,
  name,
  command: `run ${name}`,
  parameters: [],
  groupId,
  createdAt: 1,
  ...changes,
});

interface Lists {
  commands: QuickCommand[];
  /** The groups by their names, which are their ids too. */
  groups?: string[];
  sessions?: Record<string, SshSessionStatus>;
}

/** A window whose bottom panel shows these quick commands, the first group open. */
export async function openQuickCommandPanel(
  t: TestContext,
  { commands, groups = [], sessions = { web: "connected" } }: Lists,
) {
  const core = new StandInCore();
  // In a replacement string, `$&` means the matched text, so this name comes out altered wherever
  // it is inserted that way.
  core.connections = [connection({ username: "ad$&min", port: 2222 })];
  let stored = { commands, groups: groups.map((id): QuickCommandGroup => ({ id, name: id, expanded: true })) };
  core.handlers["store:get-quick-cmds"] = () => stored.commands;
  core.handlers["store:get-quick-cmd-groups"] = () => stored.groups;
  core.handlers["store:save-quick-cmd-all"] = (savedCommands: QuickCommand[], savedGroups: QuickCommandGroup[]) => {
    stored = { commands: savedCommands, groups: savedGroups };
  };
  const { page } = await openTabs(t, sessions, { core });
  await page.getByRole("button", { name: "Commands", exact: true }).click();

  const button = (name: string) => page.getByRole("button", { name: `Quick command: ${name}`, exact: true });
  const tag = (name: string) => page.getByRole("button", { name: `Quick command group: ${name}`, exact: true });
  return {
    core,
    page,
    button,
    tag,
    // A function, because each save assigns a new object and a value taken earlier would be stale.
    stored: () => stored,
    /** Resolves once the open group shows these commands, in this order. */
    shows: (...names: string[]) =>
      waitUntil(async () => {
        // This matches part of a label, yet leaves out the group buttons, where "group" stands
        // before the colon. Without names, it waits until no command shows.
        const shown = await page.getByRole("button", { name: "Quick command: " }).allInnerTexts();
        return shown.join() === names.join();
      }),
    async choose(item: ReturnType<typeof button>, entry: string) {
      await item.click({ button: "right" });
      await page.getByRole("menuitem", { name: entry, exact: true }).click();
    },
    // Counts from the window's start, not from the last check: after `sent(1)`, one more write
    // needs `sent(2)`. The result may hold more than `count`.
    async sent(count: number) {
      await waitUntil(() => core.callsOf("ssh:write").length >= count);
      return core.callsOf("ssh:write");
    },
  };
}
