import assert from "node:assert/strict";
import test from "node:test";
import type { Page } from "playwright-core";
import { openTabs } from "../../tests/support/open-tabs.ts";
import { waitUntil } from "../../tests/support/wait.ts";

const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();

/** What opens each dialog, and the fields that are filled in. */
const DIALOGS: Record<string, { open(page: Page): Promise<void>; entries: Record<string, string> }> = {
  "a new connection over the connection manager": {
    open: async (page) => {
      await press(page, "Connection Manager");
      await page.locator(".connection-manager").getByRole("button", { name: "New Connection" }).click();
    },
    entries: { "#connection-host": "shop.test", "#connection-port": "22x" },
  },
  "a new quick command": {
    open: async (page) => {
      await press(page, "Commands");
      await press(page, "Add Group");
      await page.keyboard.type("daily\n");
      await press(page, "Add Command");
    },
    entries: { ".quick-command-dialog input": "daily", ".quick-command-dialog .cm-content": "uptime" },
  },
  "changed settings": {
    open: async (page) => {
      await page.keyboard.press("Control+,");
      await page.locator("#settings-tab-proxy").click();
    },
    entries: { "#settings-panel [placeholder='127.0.0.1']": "proxy.test" },
  },
  "a new colour scheme": {
    open: async (page) => {
      await page.keyboard.press("Control+,");
      await page.locator("#settings-tab-terminal").click();
      await press(page, "New");
    },
    entries: { ".settings-scheme-editor input": "dusk" },
  },
  "a message to the maker": {
    open: async (page) => {
      await press(page, "Menu");
      await page.getByRole("menuitem", { name: "Send Feedback" }).click();
    },
    entries: { ".feedback textarea": "more of it" },
  },
};

test("what was typed into a dialog is there again when the page is, until the dialog is closed", async (t) => {
  const { page, core } = await openTabs(t, { web: "connected" });
  core.handlers["store:save-quick-cmd-all"] = () => {};
  for (const [name, { open, entries }] of Object.entries(DIALOGS)) {
    t.diagnostic(name);
    await open(page);
    for (const [field, text] of Object.entries(entries)) await page.locator(field).first().fill(text);
    await page.reload();
    for (const [field, text] of Object.entries(entries)) {
      const control = page.locator(field).first();
      await control.click(); // nothing lies above it
      assert.equal(await control.evaluate((it: HTMLInputElement) => it.value ?? it.textContent), text);
    }
    while ((await page.getByRole("dialog").count()) > 0) {
      await page.keyboard.press("Escape");
      const discard = page.getByRole("button", { name: /^Discard/ });
      if (await discard.isVisible()) await discard.click();
    }
    await waitUntil(() => core.dialogs === "");
  }
});
