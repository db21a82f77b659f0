import assert from "node:assert/strict";
import { test } from "node:test";
import type { Locator, Page } from "playwright-core";
import { openPage } from "../../../tests/support/page.ts";

const GALLERY = "renderer/gallery/index.html";

const button = (place: Page | Locator, name: string) => place.getByRole("button", { name, exact: true });

/** Waits until the element has the focus. */
async function isFocused(element: Locator): Promise<void> {
  await element.and(element.page().locator(":focus")).waitFor();
}

test("a question inside a dialog keeps the focus, closes alone and returns the focus", async (t) => {
  const page = await openPage(t, GALLERY, { query: "?theme=light" });
  await button(page, "Dialog").focus();
  await page.keyboard.press("Enter");
  const dialog = page.getByRole("dialog", { name: "新建连接" });
  await isFocused(dialog.getByLabel("名称"));

  const opener = button(dialog, "保存");
  await opener.focus();
  await page.keyboard.press("Enter");
  const question = page.getByRole("dialog", { name: "确认" });
  await isFocused(button(question, "确定"));

  await t.test("Tab goes round inside the question", async () => {
    await page.keyboard.press("Tab");
    await isFocused(button(question, "取消"));
    await page.keyboard.press("Shift+Tab");
    await isFocused(button(question, "确定"));
  });

  await t.test("lost focus comes back by Tab", async () => {
    await page.evaluate(() => (document.activeElement as HTMLElement).blur());
    await page.keyboard.press("Tab");
    await isFocused(button(question, "取消"));
  });

  await page.keyboard.press("Escape");
  await question.waitFor({ state: "detached" });
  await isFocused(opener);
  await dialog.locator("[data-dialog-close]").click();
  await isFocused(button(page, "Dialog"));
});

test("a press on the bare backdrop closes a dialog, one that begins inside it does not", async (t) => {
  const page = await openPage(t, GALLERY, { query: "?theme=light" });
  await button(page, "Dialog").click();
  const dialog = page.getByRole("dialog");
  const box = await dialog.boundingBox();
  assert.ok(box);
  await page.mouse.move(box.x + 200, box.y + 300);
  await page.mouse.down();
  await page.mouse.move(5, 5);
  await page.mouse.up();
  assert.equal(await dialog.count(), 1);
  await page.mouse.click(5, 5);
  await dialog.waitFor({ state: "detached" });
});

test("a dialog is moved by its header, whose controls keep their presses", async (t) => {
  const page = await openPage(t, GALLERY, { query: "?theme=light" });
  await button(page, "Dialog").click();
  const dialog = page.getByRole("dialog");
  const drag = async (handle: Locator) => {
    const before = await dialog.boundingBox();
    await handle.hover();
    const from = await handle.boundingBox();
    assert.ok(before && from);
    await page.mouse.down();
    await page.mouse.move(from.x + from.width / 2 - 50, from.y + from.height / 2 + 30);
    await page.mouse.up();
    const after = await dialog.boundingBox();
    assert.ok(after);
    return [after.x - before.x, after.y - before.y];
  };
  assert.deepEqual(await drag(dialog.getByRole("heading", { name: "新建连接" })), [-50, 30]);
  assert.deepEqual(await drag(dialog.getByRole("textbox", { name: "搜索" })), [0, 0]);
  await isFocused(dialog.getByRole("textbox", { name: "搜索" }));
  assert.deepEqual(await drag(button(dialog, "新建分组")), [0, 0]);
});
