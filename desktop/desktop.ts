import { startBrowser } from "./browser/browser-process.ts";
import { showMessageBox } from "./dialogs/message-box.ts";
import { pickFile, pickFileOrFolder, pickFolder, pickSavePath } from "./dialogs/pickers.ts";
import { createTray } from "./tray/tray.ts";
import { type Desktop, type DesktopOptions, PAGE_ORIGIN, type WindowOptions } from "./types.ts";
import { BrowserWindows, type PageRules } from "./window/browser-windows.ts";
import { Clipboard } from "./window/clipboard.ts";
import { readDisplays } from "./window/displays.ts";

/** Starts the browser, without a window yet. What is asked of the desktop until it is there waits for it. */
export function startDesktop(options: DesktopOptions): Desktop {
  const log = options.log ?? (() => {});
  let windows: BrowserWindows | undefined;
  const started = startBrowser(options, (browser) => {
    windows = new BrowserWindows(browser, log);
  });
  // When it cannot start, `started` says why, and nobody else has to.
  const ready = started.then(
    () => windows as BrowserWindows,
    () => new Promise<never>(() => {}),
  );
  const withPage: BrowserWindows["withPage"] = async (work, asking) => (await ready).withPage(work, asking);
  const openWindow = async (window: WindowOptions, rules: PageRules) => (await ready).open(window, rules);
  const clipboard = new Clipboard();
  return {
    started,
    createWindow: (window) => openWindow(window, options),
    get windows() {
      return windows?.all ?? [];
    },
    showMessageBox: (box) => showMessageBox(openWindow, box, options.iconPath),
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
    close: async () => windows?.close(),
  };
}
