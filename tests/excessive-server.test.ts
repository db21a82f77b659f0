import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { openConnectedWindow } from "./support/connected-window.ts";
import { startExcessiveServer } from "./support/excessive-server.ts";
import { measurePage } from "./support/processor-time.ts";
import { startSshServer } from "./support/ssh-server.ts";

/** By mouse: a key that follows typed text without a pause still belongs to the terminal. */
const openCard = (page: Page, card: string) => page.locator(card).dblclick({ position: { x: 3, y: 3 } });

const DIALOGS: { name: RegExp; open(page: Page): Promise<void>; ordinary: RegExp; excessive: RegExp }[] = [
  {
    name: /^System Info$/,
    open: (page) => openCard(page, ".monitor-overview"),
    ordinary: /^Swap|% used/,
    excessive: /^\/0\[U\+200B\]/,
  },
  {
    name: /^Network Monitor$/,
    open: (page) => openCard(page, ".monitor-network"),
    ordinary: /^Listening$/,
    excessive: /^Sampling failed/,
  },
  {
    name: /^Process detail/,
    async open(page) {
      await openCard(page, ".monitor-processes");
      await page.locator(".windowed-table tr[tabindex]").first().press("Enter");
    },
    ordinary: /^\d{4}-|^Process no longer exists/,
    excessive: /^(\[U\+200B\])+…$/,
  },
];

test("a server whose every answer is too long holds up neither the window nor another tab", async (t) => {
  const server = await startSshServer(t);
  const { page } = await openConnectedWindow(t, server.connection({ name: "quiet" }));
  const hostile = { ...(await startExcessiveServer(t, "long names")), name: "hostile" };
  await page.evaluate((saved) => window.zyravik.store.saveConnection(saved), hostile);
  await page.getByRole("button", { name: "New tab", exact: true }).click();
  await page.getByRole("button", { name: "Connect hostile" }).click();
  // The mount point and the directory.
  await page.locator(".monitor-disks").getByText("/[U+200B]").waitFor();

  const processorSeconds = await measurePage(page);
  for (const { name, open, ordinary, excessive } of DIALOGS) {
    const secondsFor = async (shown: RegExp) => {
      const before = await processorSeconds();
      await open(page);
      await page.getByRole("dialog", { name }).getByText(shown).first().waitFor();
      await page.evaluate((saved) => window.zyravik.store.saveConnection(saved), { ...hostile, name: shown.source });
      const seconds = (await processorSeconds()) - before;
      while (await page.getByRole("dialog").count()) await page.keyboard.press("Escape");
      return seconds;
    };
    await page.getByRole("tab").last().click();
    // The first time, the browser also compiles the dialog.
    let excessiveSeconds = Math.min(await secondsFor(excessive), await secondsFor(excessive));
    await page.getByRole("tab", { name: "quiet" }).click();
    await page.keyboard.type(`clear; echo still''there${name.source.length}\n`);
    await page.locator(".xterm-rows:visible").getByText(`stillthere${name.source.length}`).waitFor();
    const ordinarySeconds = await secondsFor(ordinary);
    // On a busy machine more figures may arrive while a dialog opens, though not every time.
    for (let attempt = 1; attempt <= 3 && excessiveSeconds >= 7 * ordinarySeconds; attempt += 1) {
      await page.getByRole("tab").last().click();
      excessiveSeconds = await secondsFor(excessive);
    }
    assert.ok(excessiveSeconds < 7 * ordinarySeconds, `${excessiveSeconds} s in place of ${ordinarySeconds} s`);
  }
});
