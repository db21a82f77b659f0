import assert from "node:assert/strict";
import test from "node:test";
import type { Page } from "playwright-core";
import { openTabs } from "../../tests/support/open-tabs.ts";
import { openWorkbenchPage } from "../../tests/support/workbench-page.ts";

const titles = (page: Page) => page.locator(".tab__title").allInnerTexts();

test("after a reload the window has its sessions back, in order, without those that are gone", async (t) => {
  const { page, core } = await openTabs(t, { one: "connected", two: "connected", three: "disconnected" });
  await page.getByRole("tab", { name: "two", exact: true }).click();
  core.sessions.delete("one");
  await page.reload();
  await page.getByRole("tab", { name: "two", exact: true, selected: true }).waitFor();
  await page.getByRole("tab", { name: "one", exact: true }).waitFor({ state: "detached" });
  assert.deepEqual(await titles(page), ["two", "three"]);
  // It has printed nothing, as after a login that failed.
  await page.getByRole("tab", { name: "three", exact: true }).click();
  await page.locator(".xterm-rows:visible").getByText("Press Enter to reconnect").waitFor();
});

test("a notice left for the next page is shown once, in its own window", async (t) => {
  const { page } = await openWorkbenchPage(t);
  const notice = page.getByRole("alert").getByText("已导入 3 个连接");
  const started = page.locator("html[data-effects]");
  // A window that is still starting would take the notice itself.
  await started.waitFor();
  await page.evaluate(() => {
    sessionStorage.setItem("zyravik:pending-notice", JSON.stringify({ type: "error", message: "已导入 3 个连接" }));
  });
  // It goes by itself after a while, so it is looked for while the page still loads.
  await Promise.all([notice.waitFor(), page.reload()]);
  await page.reload();
  await started.waitFor();
  assert.equal(await notice.count(), 0);
});
