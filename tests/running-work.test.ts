import assert from "node:assert/strict";
import { appendFileSync, chmodSync, existsSync, rmSync, writeFileSync } from "node:fs";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { crashPage } from "./support/browser.ts";
import { openConnectedWindow } from "./support/connected-window.ts";
import { moveTabInto, moveTabOut, tabOf, tabsOf } from "./support/move-tab.ts";
import { collectNotices } from "./support/notices.ts";
import { readTree, writeTree } from "./support/remote-tree.ts";
import { startSshServer } from "./support/ssh-server.ts";
import { waitUntil } from "./support/wait.ts";

const FILES = { "from/a": "1", "from/b": "2", "from/c": "3", "to/": "", "again/": "" };

test("whoever has the tab sees what runs on its files, can stop it, and reads once how it has ended", async (t) => {
  const server = await startSshServer(t);
  const remote = writeTree(server, "shop", FILES);
  // As long as the file is there, a copy does not begin.
  const bin = writeTree(server, "bin", {
    cp: `#!/bin/sh\nif [ -e ~/pause ]; then touch ~/paused; while [ -e ~/pause ]; do sleep 0.05; done; fi\nexec /bin/cp "$@"`,
  });
  chmodSync(`${bin}/cp`, 0o755);
  appendFileSync(`${server.home}/.bashrc`, `PATH=${bin}:$PATH\n`);
  const { application, page: main } = await openConnectedWindow(t, server.connection({ name: "shop" }));
  const notices: string[] = [];
  const listed = (page: Page, path: string) => page.locator(`[role=grid] [data-path="${remote}/${path}"]`);

  async function pasteAll(page: Page, directory: string): Promise<void> {
    for (const name of ["pause", "paused"]) rmSync(`${server.home}/${name}`, { force: true });
    writeFileSync(`${server.home}/pause`, "");
    await page.locator(".xterm:visible").click();
    await page.keyboard.type(`cd ${remote}/from\n`);
    await listed(page, "from/a").click();
    await page.keyboard.press("Control+a");
    await page.keyboard.press("Control+c");
    await page.locator(".xterm:visible").click();
    await page.keyboard.type(`cd ${remote}/${directory}\n`);
    await page.getByText("This directory is empty").waitFor();
    await page.locator(".file-list__area").click();
    await page.keyboard.press("Control+v");
    await waitUntil(() => existsSync(`${server.home}/paused`));
  }
  const running = (page: Page) => page.locator(".notice", { hasText: "Copying 3 items" });

  await pasteAll(main, "to");
  await running(main).waitFor();
  const detached = await moveTabOut(application, tabOf(main, "shop"));
  await running(detached).waitFor();
  assert.equal(await running(main).count(), 0);

  await application.mainPage(); // Knows of the new window now.
  await crashPage(detached);
  await application.mainPage();
  const findWindow = async (isWanted: (page: Page) => Promise<boolean>) => {
    let found: Page | undefined;
    await waitUntil(async () => {
      for (const page of application.pages()) if (await isWanted(page)) found = page;
      return found;
    });
    return found as Page;
  };
  const reopened = await findWindow(async (page) => (await running(page).count()) === 1);
  const other = await findWindow(async (page) => page !== reopened);
  await collectNotices(reopened.context(), notices);
  rmSync(`${server.home}/pause`);
  await waitUntil(() => notices.some((text) => text.includes("Copied 3 items")));
  await waitUntil(async () => (await running(reopened).count()) === 0);
  assert.deepEqual(readTree(`${remote}/to`), { a: "1", b: "2", c: "3" });

  await pasteAll(reopened, "again");
  await moveTabInto(application, tabOf(reopened, "shop"), tabsOf(other).first());
  await running(other).getByRole("button", { name: "Stop" }).click();
  await waitUntil(() => notices.some((text) => text.includes("Stopped. 3 items not done")));
  rmSync(`${server.home}/pause`);
  assert.deepEqual(readTree(`${remote}/again`), {});
  const told = notices.filter((text) => /Copied 3 items →|Stopped|failed/i.test(text));
  assert.equal(told.length, 2, told.join("\n"));
});
