import type { TestContext } from "node:test";
import type { Page } from "playwright-core";
import { bridgeScript } from "../../bridge/zyravik.ts";
import { recordNotices } from "./notices.ts";
import { openPage, type PageOptions } from "./page.ts";
import { StandInCore } from "./stand-in-core.ts";

/** Opens the page of a window in a real browser, with a stand-in for the core behind the real bridge object. */
export async function openWorkbenchPage(t: TestContext, options: PageOptions & { core?: StandInCore } = {}) {
  const { core = new StandInCore(), ...pageOptions } = options;
  const prepare = async (page: Page) => {
    await connect(page, core);
    await recordNotices(page);
    await options.prepare?.(page);
  };
  const violations: Error[] = [];
  core.onViolation = (error) => {
    violations.push(error);
    t.diagnostic(error.message); // also shown when the test times out on what the refusal caused
  };
  const page = await openPage(t, "renderer/index.html", { ...pageOptions, prepare });
  t.after(() => {
    if (violations[0]) throw violations[0];
  });
  return { core, page };
}

async function connect(page: Page, core: StandInCore): Promise<void> {
  await page.exposeFunction("sendToCore", (text: string) => core.receive(text));
  await page.addInitScript(`{
    const port = { send: sendToCore };
    (${bridgeScript})(port);
    globalThis.receiveFromCore = (text) => port.onMessage(text);
  }`);
  // One after another, so that the page receives the core's messages in order.
  let sending: Promise<unknown> = Promise.resolve();
  core.send = (text) => {
    sending = sending
      .then(() => page.evaluate((message) => (globalThis as unknown as ReceivingPage).receiveFromCore(message), text))
      .catch(() => {}); // the page has gone, or is reloading
  };
}

interface ReceivingPage {
  receiveFromCore(text: string): void;
}
