import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { crashPage, type RunningApplication } from "./support/browser.ts";
import { openConnectedWindow } from "./support/connected-window.ts";
import { moveTabOut, tabOf } from "./support/move-tab.ts";
import { writeTree } from "./support/remote-tree.ts";
import { startSshServer } from "./support/ssh-server.ts";
import { waitUntil } from "./support/wait.ts";

const shows = (page: Page, text: RegExp) => page.locator(".xterm-rows:visible").getByText(text).first().waitFor();

/** Where a window that another browser shows again is ready to be used. */
async function findWindow(application: RunningApplication, text: string): Promise<Page> {
  await application.mainPage();
  let found: Page | undefined;
  await waitUntil(async () => {
    for (const page of application.pages()) {
      const isIt = await page
        .getByText(text)
        .first()
        .isVisible()
        .catch(() => false); // it has gone again
      if (isIt) found = page;
    }
    return found;
  });
  return found as Page;
}

test("a browser that ends while a question is open, and again before all windows are back, and then a page, cost nothing", async (t) => {
  const server = await startSshServer(t);
  const remote = writeTree(server, "shop", { "app.conf": "port=80\n" });
  const { application, page: main } = await openConnectedWindow(t, server.connection({ name: "shop" }));
  await main.locator(".xterm:visible").click();
  await main.keyboard.type(`cd ${remote}; echo $((123 * 457))\n`);
  await shows(main, /56211/);
  await main.locator(`[role=grid] [data-path="${remote}/app.conf"]`).dblclick();
  await main.locator(".cm-focused").waitFor();
  await main.keyboard.type("# unsaved ");
  const other = await moveTabOut(application, tabOf(main, "shop"));
  await other.getByText("# unsaved").waitFor();
  await main.getByRole("button", { name: "New tab", exact: true }).click();
  await main.getByRole("button", { name: "Connect shop" }).click();
  await shows(main, /^tester\$/);
  await main.keyboard.type("echo $((321 * 457))\n");
  await shows(main, /146697/);

  const checkWindows = async () => {
    await findWindow(application, "# unsaved");
    return findWindow(application, "146697");
  };
  await main.evaluate(() => void window.zyravik.window.requestAppQuit());
  await main.getByText("You have 2 SSH sessions").waitFor();
  await application.killBrowser();
  await checkWindows();

  await application.killBrowser();
  await application.killBrowser();
  // The first of the windows is there.
  await application.mainPage();
  await application.killBrowser();
  await checkWindows();
  await crashPage(await findWindow(application, "# unsaved"));
  const page = await checkWindows();
  await page.locator(".xterm:visible").click();
  await page.keyboard.type("echo $((111 * 457))\n");
  await shows(page, /50727/);
  assert.equal(application.process.exitCode, null);
});
