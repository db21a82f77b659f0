import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, type TestContext } from "node:test";
import { type Browser, type BrowserContext, chromium, type Page } from "playwright-core";
import { build } from "vite";
import { bridgeScript } from "../../bridge/zyravik.ts";
import { PAGE_ORIGIN } from "../../desktop/types.ts";
import { StandInCore } from "./stand-in-core.ts";

let started: Promise<{ browser: Browser; pageDirectory: string }> | undefined;

/** One browser and one build of the page for all tests of a file. */
async function start() {
  const pageDirectory = await mkdtemp(join(tmpdir(), "zyravik-page-"));
  await build({ logLevel: "warn", build: { outDir: pageDirectory } });
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  after(async () => {
    await browser.close();
    await rm(pageDirectory, { recursive: true });
  });
  return { browser, pageDirectory };
}

export interface WorkbenchPageOptions {
  core?: StandInCore;
  /** The query of the page's address, with its question mark. */
  query?: string;
  width?: number;
  height?: number;
}

/** Opens the page of a window in a real browser, with a stand-in for the core behind the real bridge object. */
export async function openWorkbenchPage(t: TestContext, options: WorkbenchPageOptions = {}) {
  const { core = new StandInCore(), query = "", width = 1280, height = 800 } = options;
  started ??= start();
  const { browser, pageDirectory } = await started;
  const context = await browser.newContext({ viewport: { width, height } });
  t.after(() => context.close());
  await serve(context, pageDirectory);
  const page = await context.newPage();
  const failures: Error[] = [];
  page.on("pageerror", (error) => failures.push(error));
  await connect(page, core);
  await page.goto(`${PAGE_ORIGIN}/${query}`);
  return { page, core, failures };
}

async function serve(context: BrowserContext, directory: string): Promise<void> {
  await context.route(`${PAGE_ORIGIN}/**`, (route) => {
    const { pathname } = new URL(route.request().url());
    return route.fulfill({ path: join(directory, pathname === "/" ? "index.html" : pathname) });
  });
}

async function connect(page: Page, core: StandInCore): Promise<void> {
  await page.exposeFunction("sendToCore", (text: string) => core.receive(text));
  await page.addInitScript(`{
    const port = { send: sendToCore };
    (${bridgeScript})(port);
    globalThis.hearCore = (text) => port.onMessage(text);
  }`);
  // One after another, so that the page hears the core in order.
  let sending = Promise.resolve();
  core.send = (text) => {
    sending = sending
      .then(() => page.evaluate((message) => (globalThis as never as HearingPage).hearCore(message), text))
      .catch(() => {}); // the page has gone, or is loading anew
  };
}

interface HearingPage {
  hearCore(text: string): void;
}
