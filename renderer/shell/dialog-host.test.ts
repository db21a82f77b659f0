import assert from "node:assert/strict";
import test from "node:test";
import { openTabs } from "../../tests/support/open-tabs.ts";
import { connection } from "../../tests/support/records.ts";
import { StandInCore } from "../../tests/support/stand-in-core.ts";
import { openWorkbenchPage } from "../../tests/support/workbench-page.ts";

test("the tray's new connection never throws away what an open dialog holds", async (t) => {
  const { page, core } = await openTabs(t, { one: "connected" });
  const editor = page.getByRole("dialog", { name: "New Connection" });
  const name = editor.getByLabel("Name", { exact: true });
  await page.keyboard.press("Control+n");
  await name.fill("staging-03");
  core.emit("system:menu-action", "new-connection");
  await page.keyboard.press("Control+Shift+K"); // no shortcut acts behind a dialog
  assert.equal(await name.inputValue(), "staging-03");
  assert.equal(await page.getByRole("dialog").count(), 1);

  await page.keyboard.press("Escape");
  const question = page.locator("[data-modal-layer=confirm]");
  await question.waitFor();
  core.emit("system:menu-action", "new-connection");
  await page.keyboard.press("Escape");
  await question.waitFor({ state: "detached" });
  assert.equal(await name.inputValue(), "staging-03");
});

test("a dialog that cannot be shown does not come between the user and his window", async (t) => {
  const { page } = await openWorkbenchPage(t, {
    prepare: (opened) => opened.route(/connection-dialog.*js/, (route) => route.abort()),
  });
  await page.getByRole("tab").waitFor();
  await page.keyboard.press("Control+n");
  await page.getByText("应用遇到了意外错误").waitFor();
  // The page goes on trying to load it, but does not show it again.
  const isTriedAgain = page.waitForEvent("console", (message) => message.text().includes("[dialogs]"));
  await page.getByRole("button", { name: "重试" }).click();
  await isTriedAgain;
  await page.getByRole("tab").click();
});

test("a dialog opens with what was prepared for it once; the next opening is clean", async (t) => {
  const core = new StandInCore();
  core.connections = [connection({ name: "web-01" })];
  const { page } = await openWorkbenchPage(t, { core });
  const name = page.getByRole("dialog").getByLabel("名称", { exact: true });
  await page.getByText("web-01").click({ button: "right" });
  await page.getByRole("menuitem", { name: "编辑" }).click();
  await name.waitFor();
  assert.equal(await name.inputValue(), "web-01");
  await page.keyboard.press("Escape");
  await name.waitFor({ state: "detached" });
  await page.keyboard.press("Control+n");
  await name.waitFor();
  assert.equal(await name.inputValue(), "");
});
