/*
 * Checks when tooltips come and go on the gallery page, how icon buttons get their names, and
 * where a tooltip is placed. The page tests share a helper that stops the clock, so a delay passes
 * only when a test runs it on and can be checked to the millisecond. The placement cases call the
 * calculation directly with made-up boxes and need no page.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openPage } from "../../../tests/support/page.ts";
import { getTooltipPosition } from "./placement.ts";

const GALLERY = "renderer/gallery/index.html";

/** The gallery with a clock that only the test moves. */
async function openGallery(t: Parameters<typeof openPage>[0]) {
  const page = await openPage(t, GALLERY, {
    query: "?theme=light",
    viewport: { width: 1280, height: 1200 },
    prepare: async (opened) => {
      // The clock has to be installed before it can be paused. From then on the page's timers wait
      // for `runFor`.
      await opened.clock.install({ time: 0 });
      await opened.clock.pauseAt(1000);
    },
  });
  // The host has begun its work once it has named this button.
  await page.locator('[aria-label="只有标题"]').waitFor();
  return { page, tooltip: page.getByRole("tooltip") };
}

test("a control is explained after the pointer has rested on it, once", async (t) => {
  const { page, tooltip } = await openGallery(t);
  const size = page.getByRole("button", { name: "小", exact: true });
  await size.hover();
  // 419 and then 1 pin the delay to exactly 420 milliseconds.
  await page.clock.runFor(419);
  assert.equal(await tooltip.count(), 0);
  await page.clock.runFor(1);
  assert.equal(await tooltip.textContent(), "紧凑窗口 1100×720");
  assert.equal(await size.getAttribute("aria-describedby"), await tooltip.getAttribute("id"));

  await page.getByRole("button", { name: "大", exact: true }).hover();
  // The old tooltip goes at once, while the new one waits out its full delay.
  assert.equal(await tooltip.count(), 0);
  await page.clock.runFor(420);
  assert.deepEqual(await tooltip.allTextContents(), ["宽屏窗口 1600×960"]);
  assert.equal(await size.getAttribute("aria-describedby"), null);
});

test("the Tab key explains a control, a press does not", async (t) => {
  const { page, tooltip } = await openGallery(t);
  const size = page.getByRole("button", { name: "中", exact: true });
  await size.click();
  await page.clock.runFor(1000);
  assert.equal(await tooltip.count(), 0);
  // Takes the pointer off the buttons, so that only the focus can explain what follows.
  await page.mouse.move(0, 0);

  await page.keyboard.press("Tab");
  await page.clock.runFor(420);
  assert.equal(await tooltip.textContent(), "宽屏窗口 1600×960");
  // Brings the focus back to the button pressed before. This time a navigation key moved it, so it
  // is explained.
  await page.keyboard.press("Shift+Tab");
  await page.clock.runFor(420);
  assert.equal(await tooltip.textContent(), "标准窗口 1320×840");
});

test("an attribute explains any element, and the browser's own title stays away meanwhile", async (t) => {
  const { page, tooltip } = await openGallery(t);
  const element = page.locator("span[data-tooltip]");
  await element.hover();
  // The title is taken away as soon as the pointer arrives, before the delay has run, or the
  // browser could show its own.
  assert.equal(await element.getAttribute("title"), null);
  await page.clock.runFor(420);
  assert.equal(await tooltip.textContent(), "由工具提示给出的说明");

  // This event does not bubble. The host hears it because it listens on the window in the capture
  // phase, and hiding puts the title back.
  await page.locator(".gallery").evaluate((gallery) => gallery.dispatchEvent(new Event("scroll")));
  await tooltip.waitFor({ state: "detached" });
  assert.equal(await element.getAttribute("title"), "由浏览器给出的标题");

  // The pointer has to leave and come back, since a tooltip starts only when the pointer enters an
  // element by moving.
  await page.mouse.move(0, 0);
  await element.hover();
  await page.clock.runFor(420);
  await tooltip.waitFor();
  await page.keyboard.press("ArrowDown");
  await tooltip.waitFor({ state: "detached" });
});

test("an icon alone is read out as its tooltip; a button with words keeps them", async (t) => {
  const { page } = await openGallery(t);
  // The button is added after the first pass over the page, so only the watching for changes can
  // name it.
  await page.evaluate(() => {
    document.body.insertAdjacentHTML("beforeend", "<div><button data-tooltip='后来的按钮'></button></div>");
  });
  await page.locator('[aria-label="后来的按钮"]').waitFor({ state: "attached" });
  assert.equal(await page.getByRole("button", { name: "title", exact: true }).getAttribute("aria-label"), null);
});

const box = (left: number, top: number, width: number, height: number) => ({
  left,
  top,
  width,
  height,
  bottom: top + height,
});
const viewport = { width: 400, height: 300 };

// Below: 120 + 12 gives 132, and 100 + (40 - 60) / 2 gives 90. At the bottom edge 292 would pass
// the limit of 300 - 20 - 8 = 272, so the tooltip goes above, at 260 - 20 - 12 = 228. At 250 high
// neither side has room, and the top is held at 300 - 250 - 8 = 42. One wider than the window
// keeps the left margin of 8.
for (const [place, anchor, tooltip, left, top] of [
  ["below, centred", box(100, 100, 40, 20), { width: 60, height: 20 }, 90, 132],
  ["above at the bottom edge", box(100, 260, 40, 20), { width: 60, height: 20 }, 90, 228],
  ["inside the left edge", box(0, 100, 20, 20), { width: 60, height: 20 }, 8, 132],
  ["inside the right edge", box(380, 100, 20, 20), { width: 60, height: 20 }, 332, 132],
  ["as far down as fits, when it fits nowhere", box(100, 100, 40, 20), { width: 60, height: 250 }, 90, 42],
  ["at the left, when it's wider than the window", box(100, 100, 40, 20), { width: 500, height: 20 }, 8, 132],
] as const) {
  test(`a tooltip stands ${place}`, () => {
    assert.deepEqual(getTooltipPosition(anchor, tooltip, viewport), { left, top });
  });
}
