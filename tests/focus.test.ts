import assert from "node:assert/strict";
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import test, { type TestContext } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import type { Locator } from "playwright-core";
import { openConnectedWindow } from "./support/connected-window.ts";
import { dropFiles } from "./support/drop-files.ts";
import { pointAt, slowDown, useRealFocus } from "./support/real-input.ts";
import { startSshServer } from "./support/ssh-server.ts";

const FILES = ["one.txt", "two.txt", "three.txt"];

/** A connected window, to be worked by a real mouse and keyboard. The files lie on both computers. */
async function openWindow(t: TestContext) {
  const server = await startSshServer(t);
  const onServer = (name: string) => path.join(server.home, name);
  for (const name of FILES) writeFileSync(onServer(name), "of the server");
  const { application, page } = await openConnectedWindow(t, server.connection({ name: "shop" }));
  const { display, home } = application;
  for (const name of [...FILES, "new.txt"]) writeFileSync(path.join(home, name), "of this computer");
  const listed = (name: string) => page.locator(`[role=grid] [data-path="${onServer(name)}"]`);
  await listed("one.txt").waitFor();
  const press = async (target: Locator, ...click: string[]) => {
    await target.first().waitFor();
    await pointAt(display, target.first());
    display.input("click", ...click, "1");
  };
  return {
    page,
    onServer,
    listed,
    press,
    button: (name: string | RegExp) => page.getByRole("button", { name, exact: true }),
    key: (name: string) => display.input("key", name),
    type: (text: string) => display.input("type", "--delay", "20", text),
    upload: (...names: string[]) =>
      dropFiles(
        listed("one.txt"),
        names.map((name) => path.join(home, name)),
      ),
  };
}

test("whatever is clicked beside a terminal, what is typed next goes to the terminal", async (t) => {
  const { page, press, button, key, type, upload } = await openWindow(t);
  await useRealFocus(page);
  await slowDown(page, "mouseup");
  const terminal = page.locator(".terminal-pane:visible");
  const rows: Record<string, () => Promise<unknown>> = {
    "the transfer list, opened and closed": async () => {
      await press(button("Transfer history"));
      await press(button("Close transfer panel"));
    },
    "the transfer list that an upload has opened": async () => {
      await upload("new.txt");
      await press(button("Close transfer panel"));
    },
    "the transfer list, which stays open": () => press(button("Transfer history")),
    "the menu, while it is open": async () => {
      await press(button("Menu"));
      await page.getByRole("menuitem", { name: "New Connection" }).waitFor();
    },
    "the menu, left by Escape": async () => {
      await press(button("Menu"));
      await page.getByRole("menuitem", { name: "New Connection" }).waitFor();
      key("Escape");
    },
    "Copy in the command history": async () => {
      await press(page.getByPlaceholder("Enter command"));
      type("true\n");
      await press(terminal);
      await press(button("Command History"));
      await press(button("Copy"));
    },
    "where quick commands go": async () => {
      await press(button("Commands"));
      await press(button("Quick command target"));
      await press(page.getByRole("option", { name: "Current session" }));
    },
    "the network interface": async () => {
      await press(button("Network interface"));
      await press(page.getByRole("option"));
    },
    "a new group of quick commands": async () => {
      await press(button("Add Group"));
      await page.getByRole("textbox", { name: "Group Name" }).and(page.locator(":focus")).waitFor();
      type("daily\n");
    },
    "a new quick command": async () => {
      await press(button("Add Command"));
      await page.getByRole("dialog").locator("input:focus").waitFor();
      type("list\tls");
      await press(page.getByRole("dialog").getByRole("button", { name: "Add", exact: true }));
    },
    "the files, hidden and shown beside an open document": async () => {
      await press(button("Files"));
      await press(page.locator("[role=grid]").getByText("two.txt"), "--repeat", "2", "--delay", "50");
      await page.locator(".cm-focused").waitFor();
      await press(terminal);
      key("ctrl+e");
      await page.locator(".cm-editor").waitFor({ state: "hidden" });
      key("ctrl+e");
      await page.locator(".cm-editor").waitFor();
    },
  };
  for (const [index, [name, click]] of Object.entries(rows).entries()) {
    await t.test(name, async () => {
      await press(terminal);
      await click();
      type(`echo  "row  ${index}"\n`);
      await page.locator(".xterm-rows:visible").getByText(`row  ${index}`, { exact: true }).waitFor();
      assert.equal(await page.locator(".dialog-overlay").count(), 0);
    });
  }
});

test("a press beside a text that is being typed accepts a new name, and leaves the keyboard to a document", async (t) => {
  const { page, onServer, listed, press, button, key, type } = await openWindow(t);
  await useRealFocus(page);
  await press(listed("two.txt"));
  key("F2");
  await page.getByRole("textbox", { name: "two.txt" }).and(page.locator(":focus")).waitFor();
  type("2.txt");
  await press(button("Reload current directory"));
  await listed("2.txt").waitFor();

  await press(listed("one.txt"), "--repeat", "2", "--delay", "50");
  await page.locator(".cm-focused").waitFor();
  type("my ");
  // The file belongs to another user.
  key("ctrl+s");
  // The notice of the new name may still be there, and goes by itself.
  await press(page.locator(".notice--error:only-child").getByRole("button", { name: "Dismiss notification" }));
  type("text ");
  await press(button("Replace"));
  await page.locator("input:focus").waitFor();
  await press(page.locator(".cm-line"));
  key("Home");
  await press(page.getByText("Word Wrap"));
  type("All ");
  await page.locator(".cm-content").getByText("All my text of the server").waitFor();
  await page.getByRole("textbox", { name: "Replace" }).waitFor();
  assert.equal(readFileSync(onServer("one.txt"), "utf8"), "of the server");
});

test("of several questions that come up by themselves, each answers as soon as it has been seen", async (t) => {
  const { page, onServer, press, button, key, upload } = await openWindow(t);
  await useRealFocus(page);
  const question = page.getByRole("dialog", { name: "File already exists" });
  const asksAbout = async (name: string) => {
    await question.getByText(onServer(name)).waitFor();
    await question.and(page.locator(":focus")).waitFor();
  };
  await press(page.locator(".terminal-pane:visible"));
  await upload(...FILES);
  await asksAbout("one.txt");
  await press(button("Skip"));
  await asksAbout("two.txt");
  // Longer than between the halves of a double click.
  await sleep(350);
  await press(button("Skip"));
  await asksAbout("three.txt");
  await sleep(700);
  key("Return");
  await button("Skip").and(page.locator(":focus")).waitFor();
  key("space");
  await question.waitFor({ state: "detached" });

  await upload("one.txt");
  await asksAbout("one.txt");
  // Before that, the key could still be meant for the question that was answered last.
  await sleep(700);
  key("Escape");
  await question.waitFor({ state: "detached" });
  for (const name of FILES) assert.equal(readFileSync(onServer(name), "utf8"), "of the server");
});
