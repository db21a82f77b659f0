import { after, type TestContext } from "node:test";
import { type Browser, type BrowserContextOptions, chromium, type Page } from "playwright-core";
import { findBrowser } from "../../desktop/browser/find-browser.ts";
import { buildPage } from "./page-build.ts";
import { LONGEST_WAIT_MS } from "./wait.ts";

/** A secure origin, like that of the application, so that the page has the same browser features. */
const ORIGIN = "https://page.localhost";
/** The browser reads only one such list, so this one repeats what matters of Playwright's own. */
const DISABLED_FEATURES = [
  ...["DestroyProfileOnBrowserClose", "HttpsUpgrades", "PaintHolding", "LensOverlay", "MediaRouter"],
  ...["OptimizationHints", "NetworkTimeServiceQuerying", "AimEnabled", "PreconnectToSearch"],
  // The pop-ups of the address bar are pages of their own, which take longer to load than most tests to run.
  ...["WebUIOmniboxPopup", "WebUIOmniboxAimPopup", "WebUIOmniboxFullPopup", "PreloadTopChromeWebUI"],
];

let browser: Promise<Browser> | undefined;
// Registered at the top, so that the browser ends with the file. Inside a test it would end with that test.
after(async () => (await browser)?.close());

export interface PageOptions extends BrowserContextOptions {
  /** The query of the page's address, with its question mark. */
  query?: string;
  /** Runs before the page's own scripts, for what they need to find. */
  prepare?(page: Page): Promise<unknown>;
}

/**
 * Opens an HTML file of the repository, with all that it loads, in a real browser. The tests of a file share the
 * browser; each has a page of its own, which ends with it. An error that the page does not catch fails
 * the test.
 */
export async function openPage(t: TestContext, htmlFile: string, options: PageOptions = {}): Promise<Page> {
  const { query = "", prepare, ...contextOptions } = options;
  browser ??= launchBrowser();
  const files = await buildPage(htmlFile);
  const context = await (await browser).newContext({ viewport: { width: 1280, height: 800 }, ...contextOptions });
  context.setDefaultTimeout(LONGEST_WAIT_MS);
  const errors: Error[] = [];
  t.after(async () => {
    await context.close();
    if (errors.length > 0) throw new AggregateError(errors, `The page failed: ${errors[0]}`);
  });

  await context.route(`${ORIGIN}/**`, (route) => {
    const path = new URL(route.request().url()).pathname.slice(1);
    const body = files.get(path);
    const contentType = CONTENT_TYPES[path.slice(path.lastIndexOf("."))];
    return body === undefined ? route.abort() : route.fulfill({ body: Buffer.from(body as string), contentType });
  });
  const page = await context.newPage();
  page.on("pageerror", (error) => errors.push(error));
  await prepare?.(page);
  await page.goto(`${ORIGIN}/${htmlFile}${query}`);
  return page;
}

const CONTENT_TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".woff2": "font/woff2",
};

let ignoredArgs: string[] = [];

/** Has the browser draw scroll bars, as it does for users. Call it before a test file opens its first page. */
export function showScrollBars(): void {
  ignoredArgs = ["--hide-scrollbars"];
}

async function launchBrowser(): Promise<Browser> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error("These tests need a browser of the Chromium family");
  return chromium.launch({
    executablePath,
    args: [`--disable-features=${DISABLED_FEATURES}`],
    ignoreDefaultArgs: ignoredArgs,
    chromiumSandbox: process.getuid?.() !== 0,
  });
}
