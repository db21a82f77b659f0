import type { Locator, Page } from "playwright-core";
import { type RunningApplication, waitForMouseInput } from "./browser.ts";
import { waitUntil } from "./wait.ts";

/* Tabs are dragged with the real mouse of the application's screen, which needs a window manager. */

interface Point {
  x: number;
  y: number;
}

/** No window that is placed here reaches so far. */
const DESKTOP: Point = { x: 1550, y: 950 };
const MAX_DRAG_ATTEMPTS = 3;
const WINDOW_SIZE = { width: 1200, height: 720 };
/** A window at the lower place leaves the tabs of one at the upper place uncovered. */
const UPPER_PLACE = { left: 20, top: 20 };
const LOWER_PLACE = { left: 120, top: 200 };

export const tabsOf = (page: Page): Locator => page.locator(".tab-bar [role=tab]");
export const tabOf = (page: Page, title: string): Locator => tabsOf(page).filter({ hasText: title });

/** Drags a tab onto the desktop. Gives the page of its new window, once the old one has let the tab go. */
export async function moveTabOut(application: RunningApplication, tab: Locator): Promise<Page> {
  const known = application.pages();
  await dragUntilGone(tab, () => dropOnDesktop(application, tab));
  const findOpened = () => application.pages().findLast((page) => !known.includes(page));
  await waitUntil(findOpened);
  const opened = findOpened() as Page;
  await waitForMouseInput(opened);
  return opened;
}

/** The same, without waiting for what follows. */
export async function dropOnDesktop(application: RunningApplication, tab: Locator): Promise<void> {
  await placeWindow(application, tab.page(), UPPER_PLACE);
  const drag = await grabTab(application, tab);
  // Moves through the window like a hand, because the page gets no event from a pointer that jumps out of it.
  await drag.moveTo({ x: drag.origin.x + 600, y: drag.origin.y + 250 }, tab.page().locator(".tab-bar.is-drag-outside"));
  await drag.dropAt(DESKTOP);
}

/** Drags a tab to the gap before a tab of another window, and waits until it has left its own. */
export async function moveTabInto(application: RunningApplication, tab: Locator, before: Locator): Promise<void> {
  const hasLeft = await watchTab(tab);
  const gap = await pointIn(before, await placeWindow(application, before.page(), UPPER_PLACE), 0.1);
  await placeWindow(application, tab.page(), LOWER_PLACE);
  await (await grabTab(application, tab)).dropAt(gap, before.page().locator(".tab-merge-bubble"));
  await waitUntil(hasLeft);
}

/** A new window has 20 s to get ready. Where a busy machine misses that, the tab stays and is dragged again. */
async function dragUntilGone(tab: Locator, drag: () => Promise<void>): Promise<void> {
  const hasLeft = await watchTab(tab);
  const staying = tab.and(tab.page().locator(":not(.is-dragging)"));
  const hasStayed = () => staying.isVisible().catch(() => false); // its window has closed
  for (let attempt = 1; attempt <= MAX_DRAG_ATTEMPTS; attempt++) {
    await drag();
    await waitUntil(async () => (await hasLeft()) || hasStayed());
    if (await hasLeft()) return;
  }
  throw new Error("The tab does not leave its window");
}

/** Presses the mouse on a tab and moves it until the drag has begun. */
export async function grabTab(application: RunningApplication, tab: Locator) {
  const { input } = application.display;
  const page = tab.page();
  const origin = await findPageOrigin(application, page);
  const start = await pointIn(tab, origin, 0.3);
  input("mousemove", `${start.x}`, `${start.y}`, "mousedown", "1");
  const moveTo = (point: Point, sign: Locator) => hover(application, point, () => sign.isVisible());
  await moveTo({ x: start.x + 12, y: start.y }, page.locator(".tab-drag-guide"));
  return {
    /** Of the tab's page, on the screen. */
    origin,
    /** Until the page shows the sign that it has noticed the pointer there. */
    moveTo,
    async dropAt(point: Point, sign = page.locator(".tab-bar.is-drag-outside")) {
      await moveTo(point, sign);
      input("mouseup", "1");
    },
  };
}

/** The place on the screen that lies at this share of an element's width. */
export async function pointIn(element: Locator, origin: Point, share: number): Promise<Point> {
  const box = await element.boundingBox();
  if (!box) throw new Error("The element is not shown");
  return { x: Math.round(origin.x + box.x + share * box.width), y: Math.round(origin.y + box.y + box.height / 2) };
}

/** The browser learns where the pointer is only while it moves. */
async function hover({ display }: RunningApplication, { x, y }: Point, isNoticed: () => Promise<unknown>) {
  let wasNoticed = false;
  await waitUntil(async () => {
    display.input("mousemove", `${x + 1}`, `${y}`, "mousemove", `${x}`, `${y}`);
    // One more move after that, by which the browser knows whether the page takes the drop.
    const isDone = wasNoticed;
    wasNoticed = Boolean(await isNoticed());
    return isDone && wasNoticed;
  });
}

/** Gives the origin of the window's page on the screen. */
async function placeWindow(application: RunningApplication, page: Page, place: typeof UPPER_PLACE): Promise<Point> {
  const session = await page.context().newCDPSession(page);
  const { windowId } = await session.send("Browser.getWindowForTarget");
  await session.send("Browser.setWindowBounds", { windowId, bounds: { ...place, ...WINDOW_SIZE } });
  await session.detach();
  await page.waitForFunction(([left, width]) => Math.abs(screenX - left) < 10 && Math.abs(outerWidth - width) < 10, [
    place.left,
    WINDOW_SIZE.width,
  ] as const);
  return findPageOrigin(application, page);
}

/** Raises the window. Only a pointer event tells how wide the frame around its page is. */
async function findPageOrigin(application: RunningApplication, page: Page): Promise<Point> {
  await page.bringToFront();
  const seen = await page.evaluateHandle(() => {
    const seen: { origin?: Point } = {};
    const note = ({ screenX, screenY, clientX, clientY }: MouseEvent) => {
      seen.origin = { x: screenX - clientX, y: screenY - clientY };
    };
    addEventListener("mousemove", note, true);
    return seen;
  });
  const middle = await page.evaluate(() => ({ x: screenX + 600, y: screenY + 300 }));
  const read = () => seen.evaluate(({ origin }) => origin);
  await hover(application, middle, read);
  return (await read()) as Point;
}

/** A window closes with its last tab. */
async function watchTab(tab: Locator): Promise<() => Promise<boolean>> {
  const page = tab.page();
  const same = page.locator(`[data-tab-id="${await tab.getAttribute("data-tab-id")}"]`);
  const isLast = (await tabsOf(page).count()) === 1;
  return async () => (isLast ? page.isClosed() : (await same.count()) === 0);
}
