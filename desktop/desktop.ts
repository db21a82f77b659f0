import { startBrowser } from "./browser/browser-process.ts";
import { showMessageBox } from "./dialogs/message-box.ts";
import { pickFile, pickFileOrFolder, pickFolder, pickSavePath } from "./dialogs/pickers.ts";
import { createTray } from "./tray/tray.ts";
import { type Desktop, type DesktopOptions, PAGE_ORIGIN, type PageRules, type WindowOptions } from "./types.ts";
import type { BrowserWindow } from "./window/browser-window.ts";
import { BrowserWindows } from "./window/browser-windows.ts";
import { Clipboard } from "./window/clipboard.ts";
import { readDisplays } from "./window/displays.ts";

/** A browser that ends again and again so soon would do so for ever. */
const SOON_MS = 10_000;
const MAX_SOON_ENDS = 2;

/** Starts the browser, without a window yet. What is asked of the desktop until it is there waits for it. */
export function startDesktop(options: DesktopOptions): Desktop {
  const log = options.log ?? (() => {});
  let windows: BrowserWindows | undefined;
  let isClosing = false;
  let startedAt = 0;
  let soonEnds = 0;

  const start = () =>
    startBrowser(options, (browser) => {
      windows = new BrowserWindows(browser, log, (lost) => void bringBack(lost));
      if (isClosing) browser.kill();
    });
  // When it cannot start, `started` says why, and nobody else has to.
  const whenReady = (start: Promise<void>) =>
    start.then(
      () => windows as BrowserWindows,
      () => new Promise<never>(() => {}),
    );
  const started = start();
  let ready = whenReady(started);

  /** What the windows show goes on without the browser, which the system may have ended for want of memory. */
  async function bringBack(lost: BrowserWindow[]): Promise<void> {
    soonEnds = Date.now() - startedAt < SOON_MS ? soonEnds + 1 : 0;
    const comesBack = !isClosing && soonEnds <= MAX_SOON_ENDS;
    for (const window of lost) comesBack ? window.loseBrowser() : window.markClosed();
    const wanted = lost.filter((window) => !window.isDestroyed);
    if (wanted.length === 0) return;
    log("the browser has ended, and is started anew");
    startedAt = Date.now();
    const restarted = start();
    ready = whenReady(restarted);
    for (const window of wanted) {
      try {
        await restarted;
        if (!window.isDestroyed) await windows?.showAgain(window);
      } catch (error) {
        log((error as Error).message);
        window.markClosed();
      }
    }
  }

  const withPage: BrowserWindows["withPage"] = async (work, asking) => (await ready).withPage(work, asking);
  const openWindow = async (window: WindowOptions, rules: PageRules) => (await ready).open(window, rules);
  const clipboard = new Clipboard();
  return {
    started,
    createWindow: (window) => openWindow(window, options),
    get windows() {
      return windows?.all ?? [];
    },
    showMessageBox: (box) => showMessageBox(openWindow, box, options),
    pickFile,
    pickFolder,
    pickFileOrFolder,
    pickSavePath,
    readClipboard: (asking) => clipboard.read((work) => withPage(work, asking)),
    writeClipboard: (text, asking) => clipboard.write((work) => withPage(work, asking), text),
    createTray: (tray) => createTray(tray, log),
    displays: () => withPage(readDisplays),
    clearPageStorage: () =>
      withPage(async (page) => {
        await page.send("Storage.clearDataForOrigin", { origin: PAGE_ORIGIN, storageTypes: "local_storage" });
      }),
    close: async () => {
      isClosing = true;
      await windows?.close();
    },
  };
}
