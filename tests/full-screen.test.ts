import test from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { startApplication } from "./support/browser.ts";
import { waitUntil } from "./support/wait.ts";

test("in full screen Escape stays with dialogs and terminals, until it is held down", async (t) => {
  const { display, mainPage } = await startApplication(t);
  const page = await mainPage();
  await page.getByRole("button", { name: "新建连接" }).waitFor();
  // With a test driver attached, a page in full screen fills only its window, so the driver is detached.
  await page.context().browser()?.close();
  const fillsScreen = () => /Geometry: 1600x1000/.test(display.input("getactivewindow", "getwindowgeometry"));

  // The first Escape can come before a busy browser has learnt that the page wants that key.
  await waitUntil(async () => {
    if (!fillsScreen()) display.input("key", "F11");
    // A busy browser may still be leaving full screen, and then takes F11 as the wish to do so.
    await waitUntil(fillsScreen, { timeoutMs: 10_000 }).catch(() => {});
    if (!fillsScreen()) return false;
    display.input("key", "Escape");
    await sleep(500);
    return fillsScreen();
  });
  display.input("keydown", "Escape");
  await waitUntil(() => !fillsScreen());
  display.input("keyup", "Escape");
});
