import assert from "node:assert/strict";
import test from "node:test";
import type { Page } from "playwright-core";
import { clipboardText } from "../../tests/support/clipboard.ts";
import { waitForNotice } from "../../tests/support/notices.ts";
import { openTabs } from "../../tests/support/open-tabs.ts";
import { waitUntil } from "../../tests/support/wait.ts";

const tab = (page: Page, name: string) => page.getByRole("tab", { name, exact: true });
const titles = (page: Page) => page.locator(".tab__title").allInnerTexts();
const isShown = (page: Page, name: string) => page.getByRole("tab", { name, exact: true, selected: true }).waitFor();
const focusIsIn = (page: Page, selector: string) =>
  page.waitForFunction((wanted) => document.activeElement?.matches(wanted), selector);
const connected = (...names: string[]) => Object.fromEntries(names.map((name) => [name, "connected" as const]));

test("tabs are chosen and moved with the arrow keys, around the ends, and the focus stays with them", async (t) => {
  const { page } = await openTabs(t, connected("one", "two", "three"));
  const press = async (key: string, shown: string, order = ["one", "two", "three"]) => {
    await page.keyboard.press(key);
    await focusIsIn(page, `[role="tab"][aria-label="${shown}"]`);
    await isShown(page, shown);
    assert.deepEqual(await titles(page), order);
  };
  await page.locator(".xterm.focus").waitFor();
  await tab(page, "one").focus();
  await press("ArrowLeft", "three");
  await press("ArrowRight", "one");
  await press("Alt+ArrowLeft", "one");
  await press("Alt+ArrowRight", "one", ["two", "one", "three"]);
  await press("Alt+ArrowRight", "one", ["two", "three", "one"]);
  await press("Alt+ArrowRight", "one", ["two", "three", "one"]);
  // Elsewhere the first of these keys hides the side panel.
  assert.equal(await page.locator(".side-panel").count(), 1);

  // A click on a tab moves the focus to its terminal, also when the tab was already shown.
  await tab(page, "one").click();
  await focusIsIn(page, ".terminal-pane__screen");
});

test("a tab is shown once the pointer hovers over it, but not when it slides under the pointer", async (t) => {
  const { page } = await openTabs(t, connected("one", "two", "three", "four"));
  await tab(page, "two").hover();
  await tab(page, "three").hover();
  await isShown(page, "three");

  // While text is selected the button is down.
  await page.mouse.move(700, 300);
  await page.mouse.down();
  await tab(page, "one").hover();
  await page.waitForTimeout(400);
  await page.mouse.up();
  await isShown(page, "three");

  await tab(page, "two").getByRole("button", { name: "Close tab" }).click();
  await tab(page, "two").waitFor({ state: "detached" });
  await page.waitForTimeout(400);
  assert.deepEqual(await titles(page), ["one", "three", "four"]);
  await isShown(page, "three");
  await focusIsIn(page, ".terminal-pane__screen");
});

test("a dropped tab stays in front with the focus, and Escape outside the window opens no window", async (t) => {
  const { page, core } = await openTabs(t, connected("one", "two", "three"));
  await page.locator(".xterm.focus").waitFor();
  await tab(page, "one").dragTo(tab(page, "three"), { targetPosition: { x: 5, y: 10 } });
  await waitUntil(async () => `${await titles(page)}` === "two,one,three");
  await page.waitForTimeout(400);
  await isShown(page, "one");
  await focusIsIn(page, ".terminal-pane__screen");

  core.handlers["system:open-new-window"] = () => ({ success: false, error: "no display" });
  const dragOut = (name: string, isEscaped: boolean) =>
    tab(page, name).evaluate((element, isEscaped) => {
      const drag = { bubbles: true, dataTransfer: new DataTransfer() };
      element.dispatchEvent(new DragEvent("dragstart", drag));
      // Out of the window right below the bar.
      const clientY = element.getBoundingClientRect().bottom + 10;
      document.body.dispatchEvent(new DragEvent("dragover", { ...drag, clientX: innerWidth - 1, clientY }));
      document.body.dispatchEvent(new DragEvent("dragleave", drag));
      element.dispatchEvent(new DragEvent("dragend", { ...drag, clientX: innerWidth + 100, clientY }));
      if (isEscaped) element.dispatchEvent(new KeyboardEvent("keyup", { key: "Escape" }));
    }, isEscaped);
  await dragOut("two", true);
  await dragOut("three", false);
  await waitForNotice(page, "Failed to detach tab: no display");
  assert.partialDeepStrictEqual(core.callsOf("system:open-new-window")[0], [{ sourceTabId: "three" }]);
});

test("one empty tab remains whatever is closed, and pinned tabs stay when others go", async (t) => {
  const { page, core } = await openTabs(t, {
    one: "connected",
    two: "disconnected",
    three: "connected",
    four: "disconnected",
  });
  const choose = async (name: string, item: string) => {
    await tab(page, name).click({ button: "right" });
    await page.getByRole("menuitem", { name: item, exact: true }).click();
  };
  await choose("three", "Pin tab");
  await page.getByLabel("Pinned").waitFor();
  await choose("two", "Close to the right");
  await tab(page, "four").waitFor({ state: "detached" });
  await choose("two", "Close others");
  await tab(page, "one").waitFor({ state: "detached" });
  assert.deepEqual(await titles(page), ["two", "three"]);

  await page.getByRole("button", { name: "Close All Tabs" }).click();
  await page.getByText("This will disconnect 1 session. Continue?").waitFor();
  assert.equal((await titles(page)).length, 2);
  await page.getByRole("button", { name: "Close", exact: true }).click();
  await isShown(page, "New Tab");
  assert.deepEqual(await titles(page), ["New Tab"]);
  assert.equal(await page.getByRole("button", { name: /Close/ }).count(), 0);
  await waitUntil(() => core.callsOf("ssh:disconnect").length === 4);

  await page.getByRole("button", { name: "New tab" }).click();
  assert.equal(await page.getByRole("button", { name: "Close tab" }).count(), 2);
  await tab(page, "New Tab").first().click({ button: "right" });
  assert.deepEqual(await page.getByRole("menuitem").allInnerTexts(), [
    "Close others",
    "Close to the right",
    "Close tab",
  ]);
});

test("a tab's menu renames, clones and reconnects its session, and tells what fails", async (t) => {
  const { page, core } = await openTabs(t, { one: "connected", two: "disconnected" });
  const choose = async (name: string, item: string) => {
    await tab(page, name).click({ button: "right" });
    await page.getByRole("menuitem", { name: item }).click();
  };
  await page.locator(".xterm.focus").waitFor();
  await choose("one", "Rename");
  await page.getByPlaceholder("Enter a new tab name:").fill("  shop  ");
  await page.keyboard.down("Enter");
  await tab(page, "shop").waitFor();
  // The terminal gets the focus back, but neither the rest of that key press nor its repeats.
  await page.locator(".xterm.focus").waitFor();
  await page.keyboard.press("Enter");
  await page.keyboard.type("x");
  await waitUntil(() => core.callsOf("ssh:write").length > 0);
  assert.deepEqual(core.callsOf("ssh:write"), [["one", "x"]]);
  await choose("shop", "Rename");
  await page.getByPlaceholder("Enter a new tab name:").fill("  ");
  await page.keyboard.press("Enter");

  await choose("shop", "Copy host address");
  await waitForNotice(page, "Host address copied");
  assert.equal(await clipboardText(page), "one.test");
  await choose("shop", "Clone tab");
  await isShown(page, "web-01");
  assert.deepEqual(await titles(page), ["shop", "two", "web-01"]);
  await tab(page, "web-01").getByLabel("Connecting").waitFor();

  core.handlers["ssh:reconnect"] = () => {
    throw new Error("no secure storage");
  };
  await choose("two", "Reconnect");
  await waitForNotice(page, "no secure storage");
  await tab(page, "web-01").getByLabel("Disconnected").waitFor();
});

test("the button of the Connection Manager stays in sight beside more tabs than there is room for", async (t) => {
  const names = Array.from({ length: 40 }, (_, index) => `server ${index}`);
  const { page } = await openTabs(t, connected(...names));
  await tab(page, "server 39").click();
  assert.ok((await page.locator(".tab-bar").evaluate(({ scrollTop }) => scrollTop)) > 0);
  const isUncovered = (element: Element) => {
    const { x, y, width, height } = element.getBoundingClientRect();
    return element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  };
  assert.ok(await page.locator(".tab-bar__manager button").evaluate(isUncovered));
});
