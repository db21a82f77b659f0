import type { Locator, Page } from "playwright-core";
import type { TestDisplay } from "./display.ts";

/**
 * A test driver makes its page behave as if it always had the focus. After this call the page has the focus only when
 * its window has it.
 */
export async function useRealFocus(page: Page): Promise<void> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send("Emulation.setFocusEmulationEnabled", { enabled: false });
}

/** Moves the real pointer to the middle of an element. */
export async function pointAt({ input }: TestDisplay, target: Locator): Promise<void> {
  let box = await target.boundingBox();
  // What was shown a moment ago, such as a notice, may be giving its place to the next one.
  while (!box) {
    await target.waitFor();
    box = await target.boundingBox();
  }
  const [left = 0, top = 0] = await target.page().evaluate(() => {
    const border = (outerWidth - innerWidth) / 2;
    return [screenX + border, screenY + outerHeight - innerHeight - border];
  });
  input("mousemove", `${Math.round(left + box.x + box.width / 2)}`, `${Math.round(top + box.y + box.height / 2)}`);
}

/** Keeps the page busy for a while at each of these events, as a page that draws much can be. */
export async function slowDown(page: Page, ...events: string[]): Promise<void> {
  await page.evaluate((types) => {
    const wait = () => {
      const end = performance.now() + 250;
      while (performance.now() < end);
    };
    for (const type of types) window.addEventListener(type, wait, { capture: true });
  }, events);
}
