import assert from "node:assert/strict";
import { statSync } from "node:fs";
import test from "node:test";
import { startApplication } from "./support/browser.ts";
import { readTree, writeTree } from "./support/remote-tree.ts";
import { startSshServer } from "./support/ssh-server.ts";

test("a round of file work by keyboard alone, each step ending with the focus back in the list", async (t) => {
  const server = await startSshServer(t);
  const root = writeTree(server, "work", {
    "a.log": "a",
    "b.log": "b",
    "c.log": "c",
    "d.log": "d",
    "e.log": "-> b.log",
  });
  const page = await (await startApplication(t)).mainPage();
  await page.getByText("新建连接").first().waitFor();
  await page.evaluate((saved) => window.zyravik.store.saveConnection(saved), server.connection({ name: "shop" }));
  for (const name of ["新建标签", "连接 shop"]) await page.getByRole("button", { name }).click();

  const row = (name: string, state = "") => page.locator(`.file-table [data-path="${root}${name}"]${state}`);
  const isOn = (name: string) => row(name, ":focus").waitFor();
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  const menu = page.getByRole("menu");
  const choose = async (label: string) => {
    await press("Shift+F10");
    await menu.waitFor();
    const index = (await menu.locator(".file-menu__label").allTextContents()).indexOf(label);
    assert.notEqual(index, -1, label);
    await press(...Array<string>(index).fill("ArrowDown"), "Enter");
  };
  const answer = async (text: string) => {
    await page.locator("input:focus").waitFor();
    await page.keyboard.type(text);
    await press("Enter");
  };

  await row("").press("Enter");
  await isOn("/a.log");
  await press("ArrowDown");
  await choose("修改权限");
  await answer("6x40");
  await isOn("/b.log");
  await row("/b.log").getByText("-rw-r-----").waitFor();

  // The dialog starts from the mode of the file that the link leads to.
  await press("End");
  await choose("修改权限");
  await page.getByRole("dialog").getByText("-rw-r----- → rw-r----- (640)").waitFor();
  await press("Enter");
  await isOn("/e.log");
  await press("Home", "ArrowDown");

  await choose("重命名");
  await answer("b2.log");
  await isOn("/b2.log");

  await press("ArrowDown", "Delete");
  await page.getByRole("button", { name: "取消" }).and(page.locator(":focus")).waitFor();
  await press("Tab", "Enter");
  await isOn("/d.log");

  await press("Space", "Control+c", "Control+v");
  const conflict = page.getByRole("dialog");
  await conflict.and(page.locator(":focus")).waitFor();
  await conflict.getByRole("button", { name: "重命名" }).press("Enter");
  await row("/d_copy.log").waitFor();
  await isOn("/d.log");

  await choose("新建文件");
  await answer("new.txt");
  await isOn("/new.txt");
  await press("Alt+Enter");
  await page.getByRole("dialog").getByText(`${root}/new.txt`).waitFor();
  await press("Escape");
  await isOn("/new.txt");

  const logs = { "a.log": "a", "b2.log": "b", "d.log": "d", "d_copy.log": "d", "e.log": "-> b.log" };
  assert.deepEqual(readTree(root), { ...logs, "new.txt": "" });
  assert.equal(statSync(`${root}/b2.log`).mode & 0o777, 0o640);

  await choose("新建文件夹");
  await answer("logs");
  const item = (name: string) => page.locator(`[role=tree] [data-path="${root}${name}"]`);
  await item("").press("ArrowRight");
  await item("/logs").focus();
  await choose("重命名");
  await answer("old logs");
  await item("/old logs").and(page.locator(":focus")).waitFor();

  // In the window's corner the menu stays clear of the edge and the status bar.
  const margins = await row("/a.log").evaluate(async (element) => {
    element.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, clientX: innerWidth, clientY: innerHeight }));
    await new Promise(requestAnimationFrame);
    const { right = 0, bottom = 0 } = document.querySelector(".file-menu")?.getBoundingClientRect() ?? {};
    return [Math.round(innerWidth - right), Math.round(innerHeight - bottom)];
  });
  assert.deepEqual(margins, [8, 30]);
});
