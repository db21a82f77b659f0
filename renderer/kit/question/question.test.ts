import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { openPage } from "../../../tests/support/page.ts";

const GALLERY = "renderer/gallery/index.html";

const answerOf = (page: Page) => page.locator("output");
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

test("the Enter that ends a composition confirms nothing", async (t) => {
  const page = await openPage(t, GALLERY, {
    query: "?theme=light",
    prepare: async (opened) => {
      await opened.clock.install({ time: 0 });
      await opened.clock.pauseAt(1000);
    },
  });
  await button(page, "Prompt").click();
  const field = page.locator("[data-prompt-input]:focus");
  await field.fill("");

  const keyboard = await page.context().newCDPSession(page);
  await keyboard.send("Input.imeSetComposition", { text: "zhongwen", selectionStart: 8, selectionEnd: 8 });
  const enter = { key: "Enter", code: "Enter", windowsVirtualKeyCode: 229 };
  await keyboard.send("Input.dispatchKeyEvent", { type: "rawKeyDown", ...enter });
  await keyboard.send("Input.insertText", { text: "中文" });
  // Some input methods end the composition first and let the key through after it.
  await page.keyboard.press("Enter");
  assert.equal(await field.inputValue(), "中文");

  await page.clock.runFor(17);
  await page.keyboard.press("Enter");
  await answerOf(page).getByText("中文").waitFor();
});

test("one press of Enter never asks and answers, however long it's held", async (t) => {
  const page = await openPage(t, GALLERY, { query: "?theme=light" });
  const question = page.getByRole("dialog");
  const hold = async () => {
    await page.keyboard.down("Enter");
    await question.locator(":focus").waitFor();
    await page.keyboard.down("Enter"); // a key held down repeats
    await page.keyboard.up("Enter");
    assert.equal(await question.count(), 1);
  };

  await button(page, "Choose").focus();
  await hold();
  await page.keyboard.press("Enter");
  await answerOf(page).getByText("save").waitFor();

  // A list, for example, acts while the key goes down.
  await button(page, "Choose").evaluate((choose: HTMLElement) => {
    choose.blur();
    document.addEventListener("keydown", () => choose.click(), { once: true });
  });
  await hold();
});

test("a question that comes up while a character is being typed leaves the next ones to the text", async (t) => {
  const page = await openPage(t, GALLERY, { query: "?theme=light" });
  const field = page.locator("#name");
  await field.fill("");
  await button(page, "Choose").evaluate((choose: HTMLElement) => {
    document.addEventListener("keydown", () => choose.click(), { once: true });
  });
  await page.keyboard.type("we");
  assert.equal(await field.inputValue(), "we");
  await page.getByRole("dialog").and(page.locator(":focus")).waitFor();
});

test("a screen reader reads a question with its title, not the title alone", async (t) => {
  const page = await openPage(t, GALLERY, { query: "?theme=light" });
  await button(page, "Confirm").click();
  await page.getByRole("dialog", { name: "删除连接", description: "web-01 将移到回收站" }).waitFor();
});

for (const [asked, key, answer] of [
  ["Confirm", "Enter", "false"], // a dangerous question gives its first focus to Cancel
  ["Confirm", "Escape", "false"],
  ["Choose", "Control+w", "false"],
  ["Prompt", "Escape", "null"],
  ["Prompt", "Enter", "web-01"],
]) {
  test(`${asked} answers ${answer} to ${key}`, async (t) => {
    const page = await openPage(t, GALLERY, { query: "?theme=dark" });
    await button(page, asked as string).click();
    await page.locator(".dialog :focus").waitFor();
    await page.keyboard.press(key as string);
    await answerOf(page)
      .getByText(answer as string, { exact: true })
      .waitFor();
    assert.equal(await page.getByRole("dialog").count(), 0);
  });
}
