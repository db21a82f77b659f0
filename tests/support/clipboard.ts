import type { Page } from "playwright-core";

/** The text that a page would paste. */
export async function clipboardText(page: Page): Promise<string> {
  await page.context().grantPermissions(["clipboard-read"]);
  return page.evaluate(() => navigator.clipboard.readText());
}
