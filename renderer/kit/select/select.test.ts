/*
 * Exercises the select in two ways: by driving the gallery page with real keys and clicks, and by
 * calling its placement and type-ahead code directly with plain numbers and labels. The page tests
 * follow the focus, because that shows which option a key has reached and whether closing gives
 * the focus back. The direct tests need no browser, since window size, trigger box and typing time
 * are passed in as arguments.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Locator } from "playwright-core";
import { openPage } from "../../../tests/support/page.ts";
import { placeSelectMenu } from "./placement.ts";
import { TypeAhead } from "./type-ahead.ts";

const GALLERY = "renderer/gallery/index.html";

/**
 * Waits until one element both matches the locator and holds the focus, so a focus that moves only
 * after a render is still caught. It returns nothing; a focus that never arrives fails the test
 * through the locator's timeout.
 */
async function isFocused(element: Locator): Promise<void> {
  await element.and(element.page().locator(":focus")).waitFor();
}

test("a list is worked by keyboard alone", async (t) => {
  const page = await openPage(t, GALLERY, { query: "?theme=light" });
  const select = page.locator("#method");
  const option = (name: RegExp) => page.getByRole("option", { name });
  await select.focus();
  // The first press only opens the list, at the option that the button shows. It does not move on
  // to the next one.
  await page.keyboard.press("ArrowDown");
  await isFocused(option(/^密码/));
  await page.keyboard.press("ArrowUp"); // around the end, past the disabled option
  await isFocused(option(/^键盘交互/));
  await page.keyboard.press("Home");
  await page.keyboard.press("ArrowDown");
  await isFocused(option(/^私钥/));
  await page.keyboard.press("Enter");
  await isFocused(select);
  // The label names the button, so what is chosen has to describe it.
  await isFocused(page.getByRole("button", { description: "私钥 Private key" }));
  assert.equal(await page.getByRole("listbox").count(), 0);

  // Opening again at 私钥 shows that the choice came back to the select as its new value.
  await page.keyboard.press("Space");
  await isFocused(option(/^私钥/));
  await page.keyboard.press("Tab"); // to what follows the select
  await isFocused(page.locator("#note"));
  assert.equal(await page.getByRole("listbox").count(), 0);
});

test("in a dialog at the bottom of the window the list opens upward, and Escape closes it alone", async (t) => {
  const page = await openPage(t, GALLERY, { query: "?theme=light" });
  await page.getByRole("button", { name: "Dialog", exact: true }).click();
  const dialog = page.getByRole("dialog");
  // A low dialog without a bottom margin puts the select near the window's lower edge, with too
  // little room for the list below.
  await dialog.evaluate((element) => Object.assign(element.style, { height: "160px", marginBottom: "0" }));
  const select = dialog.locator("#dialog-group");
  await select.click();
  const list = page.getByRole("listbox");
  // The boxes are measured only once an option has the focus, when the list is there.
  await list.getByRole("option", { name: "staging" }).and(page.locator(":focus")).waitFor();
  const [listBox, selectBox] = [await list.boundingBox(), await select.boundingBox()];
  assert.ok(listBox && selectBox && listBox.y + listBox.height <= selectBox.y);

  // The listener sits on the window in the bubbling phase, so it hears only keys that nothing
  // below has stopped. The handle keeps the live array in the page, which lets the later read
  // include keys pressed after this point.
  const escapesHeard = await page.evaluateHandle(() => {
    const heard: string[] = [];
    window.addEventListener("keydown", (event) => heard.push(event.key));
    return heard;
  });
  await page.keyboard.press("Escape");
  await list.waitFor({ state: "detached" });
  await isFocused(select);
  assert.deepEqual(await escapesHeard.jsonValue(), []);
  assert.equal(await dialog.count(), 1);
});

const viewport = { width: 1000, height: 600 };
/**
 * The height is fixed at 28, so a trigger at top 100 ends at 128 and a list expected at 132 stands
 * 4 pixels below it.
 */
const trigger = (left: number, top: number, width: number) => ({
  left,
  top,
  width,
  right: left + width,
  bottom: top + 28,
});
const compact = { viewport, optionCount: 3, optionHeight: 28, align: "start" } as const;

// `bottom` and `right` count from the opposite window edges: for a trigger at 492 in a window 600
// high, 600 - 492 + 4 gives 112. At the right edge, 1000 - 120 - 8 gives 872.
for (const [rule, surroundings, placement] of [
  [
    "below its trigger and as wide",
    { ...compact, trigger: trigger(100, 100, 200) },
    { left: 100, top: 132, minWidth: 200, maxWidth: 280 },
  ],
  [
    "above it where there is too little room below",
    { ...compact, trigger: trigger(100, 492, 200) },
    { left: 100, bottom: 112, minWidth: 200, maxWidth: 280 },
  ],
  [
    "below it where there is even less above",
    { ...compact, viewport: { width: 1000, height: 100 }, trigger: trigger(100, 20, 200) },
    { left: 100, top: 52, minWidth: 200, maxWidth: 280 },
  ],
  [
    "inside the right edge",
    { ...compact, trigger: trigger(930, 100, 60) },
    { left: 872, top: 132, minWidth: 120, maxWidth: 120 },
  ],
  [
    "from the right edge of its trigger",
    { ...compact, align: "end", trigger: trigger(800, 100, 100) },
    { right: 100, top: 132, minWidth: 120, maxWidth: 280 },
  ],
] as const) {
  test(`a list stands ${rule}`, () => assert.deepEqual(placeSelectMenu(surroundings), placement));
}

// The pause counts from the previous key, not the first. 1699 is 699 after 1000, so the word is
// "de"; 2300 continues it to "dee". 3000 is exactly 700 later, which is no longer less than the
// pause, so "u" starts a new word.
test("letters typed in one go find an option by its beginning", () => {
  const options = ["Debian", "Fedora", "Deepin", "Ubuntu"].map((label) => ({ value: label, label }));
  const typeAhead = new TypeAhead();
  assert.equal(typeAhead.find("D", options, 1000)?.label, "Debian");
  assert.equal(typeAhead.find("e", options, 1699)?.label, "Debian");
  assert.equal(typeAhead.find("e", options, 2300)?.label, "Deepin");
  assert.equal(typeAhead.find("u", options, 3000)?.label, "Ubuntu");
});
