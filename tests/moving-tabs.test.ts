import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { createHome } from "./support/browser.ts";
import { openConnectedWindow } from "./support/connected-window.ts";
import { dropFiles } from "./support/drop-files.ts";
import { grabTab, moveTabInto, moveTabOut, pointIn, tabOf, tabsOf } from "./support/move-tab.ts";
import { writeTree } from "./support/remote-tree.ts";
import { startSshServer } from "./support/ssh-server.ts";
import { waitUntil } from "./support/wait.ts";

const shows = (page: Page, text: RegExp) => page.locator(".xterm-rows:visible").getByText(text).first().waitFor();

async function type(page: Page, text: string): Promise<void> {
  await page.locator(".xterm:visible").click();
  await page.keyboard.type(text);
}

/** The whole scrollback, read a page at a time from its end. */
async function readCounts(page: Page): Promise<number[]> {
  const rows = page.locator(".xterm-rows:visible > div");
  const read = async () => (await rows.allTextContents()).map((row) => row.trim()).join("\n");
  const counts: number[] = [];
  for (;;) {
    const screen = await read();
    const shown = Array.from(screen.matchAll(/\bn(\d+)\./g), ([, count]) => Number(count));
    // Pages overlap, so a count that was printed twice shows as a pair on one of them.
    assert.deepEqual(shown, [...new Set(shown)]);
    counts.unshift(...shown.filter((count) => !counts.includes(count)));
    if (screen.includes("tester$ cd /")) return counts;
    await page.keyboard.press("Shift+PageUp");
    // It scrolls smoothly, and has arrived when the former first row is the last one, or at the top.
    const [firstRow] = screen.split("\n");
    await waitUntil(async () => {
      const scrolled = await read();
      return scrolled.endsWith(`\n${firstRow}`) || scrolled.includes("tester$ cd /");
    });
  }
}

test("a tab that counts, uploads and holds an unsaved document is dragged out, on and back, and loses nothing", async (t) => {
  const server = await startSshServer(t);
  const remote = writeTree(server, "shop", { "app.conf": "port=80\n", "logs/today": "" });
  const archive = { path: path.join(createHome(t), "dump.bin"), bytes: randomBytes(48 * 1024 * 1024) };
  writeFileSync(archive.path, archive.bytes);
  const { application, page: main } = await openConnectedWindow(t, server.connection({ name: "shop" }));
  const listed = (page: Page, name: string) => page.locator(`[role=grid] [data-path="${remote}/${name}"]`);
  const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();
  const editor = (page: Page) => page.getByRole("textbox", { name: "app.conf" });

  await type(main, `cd ${remote}\n`);
  await listed(main, "app.conf").waitFor();
  const count = 'printf "n%d. " $((i += 1)); [ $((i % 10)) = 0 ] && echo';
  await type(main, `i=0; until [ -e stop ]; do ${count}; sleep 0.03; done; echo "last=$i"\n`);
  await main.evaluate(() => window.zyravik.sftp.setRateLimit(64 * 1024));
  await dropFiles(listed(main, "app.conf"), [archive.path]);
  await main.locator(".transfer-row", { hasText: "Uploading" }).waitFor();
  await press(main, "Close transfer panel");
  await listed(main, "app.conf").dblclick();
  await main.locator(".cm-focused").waitFor();
  await main.keyboard.type("# unsaved 天 ");

  const drag = await grabTab(application, tabOf(main, "shop"));
  await drag.dropAt(await pointIn(tabsOf(main).first(), drag.origin, 0.1), main.locator(".tab-drop-marker"));
  await tabsOf(main).first().getByText("shop").waitFor();

  await tabOf(main, "shop").click({ button: "right" });
  await main.getByRole("menuitem", { name: "Pin" }).click();

  const first = await moveTabOut(application, tabOf(main, "shop"));
  await editor(first).getByText("# unsaved 天").waitFor();
  const second = await moveTabOut(application, tabOf(first, "shop"));
  await moveTabInto(application, tabOf(second, "shop"), tabsOf(main).first());
  await tabsOf(main).first().getByText("shop").waitFor();
  const page = await moveTabOut(application, tabOf(main, "shop"));

  await tabOf(page, "shop").getByRole("img", { name: "Pinned" }).waitFor();

  // A quit that starts in the other window asks about the document; that window itself has nothing left to ask about.
  await main.evaluate(() => void window.zyravik.window.requestAppQuit());
  await main.getByRole("dialog").getByRole("button").last().click();
  await page.getByRole("dialog", { name: "Unsaved" }).getByRole("button", { name: "Cancel" }).click();
  await main.evaluate(() => window.zyravik.system.closeCurrentWindow());
  await waitUntil(() => main.isClosed());

  await page.getByText("Line 1 · Col 13").waitFor();
  await editor(page).press("Control+s");
  await waitUntil(() => readFileSync(`${remote}/app.conf`, "utf8") === "# unsaved 天 port=80\n");
  await page.getByRole("tab", { name: "app.conf" }).getByText("●").waitFor({ state: "detached" });
  await editor(page).press("Control+w");
  await listed(page, "app.conf").and(page.locator("[aria-selected=true]")).waitFor();

  assert.equal(await page.locator(".transfer-popover").isVisible(), false, "the terminal stays uncovered");
  await page.locator(".transfer-panel__trigger").click();
  await page.locator(".transfer-row", { hasText: "Uploading" }).waitFor();
  // The window that has the tab tells of the end, not the one that began it.
  await Promise.all([page.getByText("Uploaded dump.bin →").waitFor(), press(page, "Remove limit")]);
  await page.locator(".transfer-row", { hasText: "Upload complete" }).waitFor();
  await listed(page, "dump.bin").waitFor();
  assert.ok(readFileSync(`${remote}/dump.bin`).equals(archive.bytes));
  await press(page, "Close transfer panel");

  writeFileSync(`${remote}/stop`, "");
  await shows(page, /last=\d+/);
  await type(page, "cd logs\n");
  await listed(page, "logs/today").waitFor();
  const last = Number(/last=(\d+)/.exec(await page.locator(".xterm-rows:visible").innerText())?.[1]);
  assert.deepEqual(
    await readCounts(page),
    Array.from({ length: last }, (_, index) => index + 1),
  );

  await Promise.all([page.waitForEvent("load"), page.evaluate(() => location.reload())]);
  await type(page, "echo $i=same\n");
  await shows(page, new RegExp(`^${last}=same`));
  assert.equal(await tabsOf(page).count(), 1);
});
