import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import path from "node:path";
import test from "node:test";
import type { Locator } from "playwright-core";
import { openConnectedWindow } from "./support/connected-window.ts";
import { dropFiles } from "./support/drop-files.ts";
import { pointAt, useRealFocus } from "./support/real-input.ts";
import { startSshServer } from "./support/ssh-server.ts";

test("whatever is clicked beside a terminal, what is typed next goes to the terminal", async (t) => {
  const server = await startSshServer(t);
  writeFileSync(path.join(server.home, "notes.txt"), "");
  const { application, page } = await openConnectedWindow(t, server.connection({ name: "shop" }));
  const { display, home } = application;
  writeFileSync(path.join(home, "upload.txt"), "");
  await useRealFocus(page);

  const named = (role: "button" | "menuitem" | "option", name: string | RegExp) =>
    page.getByRole(role, { name, exact: true });
  const press = async (target: Locator) => {
    await target.first().waitFor();
    await pointAt(display, target.first());
    display.input("click", "1");
  };
  const key = (name: string) => display.input("key", name);
  const type = (text: string) => display.input("type", "--delay", "20", text);
  const transfers = named("button", /^Transfer/);
  const closeTransfers = named("button", "Close transfer panel");

  const rows: Record<string, () => Promise<unknown>> = {
    "the transfer list, opened and closed": async () => {
      await press(transfers);
      await press(closeTransfers);
    },
    "the transfer list that an upload has opened": async () => {
      await dropFiles(page.locator("[role=grid]").getByText("notes.txt"), [path.join(home, "upload.txt")]);
      await press(closeTransfers);
    },
    "the menu, left by Escape": async () => {
      await press(named("button", "Menu"));
      await page.getByRole("menuitem", { name: "New Connection" }).waitFor();
      key("Escape");
    },
    "Copy in the command history": async () => {
      await press(page.getByPlaceholder("Enter command"));
      type("true\n");
      await press(page.locator(".terminal-pane:visible"));
      await press(named("button", "Command History"));
      await press(named("button", /^Copy/));
    },
    "a notice, closed": async () => press(named("button", "Dismiss notification")),
    "where quick commands go": async () => {
      await press(named("button", "Commands"));
      await press(named("button", "Quick command target"));
      await press(named("option", "Current session"));
    },
    "the network interface": async () => {
      await press(named("button", "Network interface"));
      await press(page.getByRole("option"));
    },
    "a new group of quick commands": async () => {
      await press(named("button", "Add Group"));
      await page.getByRole("textbox", { name: "Group Name" }).and(page.locator(":focus")).waitFor();
      type("daily\n");
    },
    "the view of the files": async () => {
      await press(named("button", "Files"));
      await press(named("button", /thumbnail/i));
    },
  };
  for (const [index, [name, click]] of Object.entries(rows).entries()) {
    await t.test(name, async () => {
      await pointAt(display, page.locator(".terminal-pane:visible"));
      display.input("click", "1");
      await click();
      type(`echo  "row  ${index}"\n`);
      await page.locator(".xterm-rows:visible").getByText(`row  ${index}`, { exact: true }).waitFor();
      assert.equal(await page.getByRole("dialog").count(), 0);
    });
  }
});
