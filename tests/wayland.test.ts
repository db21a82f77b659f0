/*
 * Starts a Wayland display and the application on it, and steers the real pointer through the
 * display while the page reports what it sees. The first window must be as wide as its settings
 * say. Then a second tab is opened and the first is dragged outside, which has to end with two
 * pages.
 */
import { test } from "node:test";
import { startApplication } from "./support/browser.ts";
import { waitUntil } from "./support/wait.ts";
import { findOnScreen, startWaylandDisplay } from "./support/wayland-display.ts";

test("under Wayland a window has its size, and a tab that is dragged onto the desktop becomes one", async (t) => {
  const { display, environment } = await startWaylandDisplay(t);
  const application = await startApplication(t, { display, environment });
  const page = await application.mainPage();
  const tabs = page.getByRole("tab", { name: "新建标签" });
  await tabs.first().waitFor();
  const { width } = (await page.evaluate(() => window.zyravik.store.getSettings())).window;
  await page.waitForFunction((expected) => innerWidth === expected, width);
  await page.getByRole("button", { name: "新建标签" }).click();
  await tabs.nth(1).waitFor();

  const drag = await page.evaluateHandle(() => {
    const state = { isOver: false, leftAt: 0 };
    const onOver = () => Object.assign(state, { isOver: true, leftAt: 0 });
    // A dragleave with a relatedTarget only passes between elements. Without one the pointer has
    // left the page, and a later dragover sets the time back to 0.
    const onLeave = (event: DragEvent) => event.relatedTarget || Object.assign(state, { leftAt: event.timeStamp });
    addEventListener("dragover", onOver, true);
    addEventListener("dragleave", onLeave, true);
    return state;
  });
  const { x, y } = await findOnScreen(display, tabs.first());
  // The window covers the middle of the screen, and leaves more room on one of its sides.
  const middle = await findOnScreen(display, page.locator("body"));
  const moveTo = (toX: number, toY: number) => display.input("mousemove", `${toX}`, `${toY}`);
  moveTo(x, y);
  display.input("mousedown", "1");
  for (let step = 1; !(await drag.evaluate(({ isOver }) => isOver)); step++) moveTo(x + (step % 50), y + 100);
  // The target lies on the roomier side: a middle of 900 gives 20, one of 700 gives 1580.
  moveTo(middle.x > 800 ? 20 : 1580, y + 200);
  // Somebody who lets go outside has moved there before, and Escape ends a drag at once.
  await page.waitForFunction(({ leftAt }) => leftAt > 0 && performance.now() - leftAt > 500, drag);
  display.input("mouseup", "1");
  await waitUntil(() => application.pages().length === 2);
  // The tab must be moved, not copied.
  await tabs.nth(1).waitFor({ state: "detached" });
});
