import type { TestContext } from "node:test";
import type { Page } from "playwright-core";
import { bridgeScript } from "../../bridge/zyravik.ts";
import { noteNotices } from "./notices.ts";
import { openPage, type PageOptions } from "./page.ts";
import { StandInCore } from "./stand-in-core.ts";

/** Opens the page of a window in a real browser, with a stand-in for the core behind the real bridge object. */
export async function openWorkbenchPage(t: TestContext, options: PageOptions & { core?: StandInCore } = {}) {
  const { core = new StandInCore(), ...pageOptions } = options;
  const prepare = async (page: Page) => {
    await connect(page, core);
    await noteNotices(page);
    await options.prepare?.(page);
  };
  return { core, page: await openPage(t, "renderer/index.html", { ...pageOptions, prepare }) };
}

async function connect(page: Page, core: StandInCore): Promise<void> {
  await page.exposeFunction("sendToCore", (text: string) => core.receive(text));
  await page.addInitScript(`{
    const port = { send: sendToCore };
    (${bridgeScript})(port);
    globalThis.hearCore = (text) => port.onMessage(text);
  }`);
  // One after another, so that the page hears the core in order.
  let sending: Promise<unknown> = Promise.resolve();
  core.send = (text) => {
    sending = sending
      .then(() => page.evaluate((message) => (globalThis as unknown as HearingPage).hearCore(message), text))
      .catch(() => {}); // the page has gone, or is loading anew
  };
}

interface HearingPage {
  hearCore(text: string): void;
}
