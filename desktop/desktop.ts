import { startBrowser } from "./browser/browser-process.ts";
import { showMessageBox } from "./dialogs/message-box.ts";
import { pickFile, pickFileOrFolder, pickFolder, pickSavePath } from "./dialogs/pickers.ts";
import { createTray } from "./tray/tray.ts";
import { type Desktop, type DesktopOptions, PAGE_ORIGIN } from "./types.ts";
import { BrowserWindows } from "./window/browser-windows.ts";
import { Clipboard } from "./window/clipboard.ts";
import { readDisplays } from "./window/displays.ts";

/** Starts the browser, without a window yet. */
export async function startDesktop(options: DesktopOptions): Promise<Desktop> {
  const log = options.log ?? (() => {});
  let windows!: BrowserWindows;
  await startBrowser(options, (browser) => {
    windows = new BrowserWindows(browser, log);
  });
  const clipboard = new Clipboard();
  return {
    createWindow: (window) => windows.open(window, options),
    get windows() {
      return windows.all;
    },
    showMessageBox: (box) => showMessageBox((window, rules) => windows.open(window, rules), box, options.iconPath),
    pickFile,
    pickFolder,
    pickFileOrFolder,
    pickSavePath,
    readClipboard: (asking) => clipboard.read((work) => windows.withPage(work, asking)),
    writeClipboard: (text, asking) => clipboard.write((work) => windows.withPage(work, asking), text),
    createTray: (tray) => createTray(tray, log),
    displays: () => windows.withPage(readDisplays),
    clearPageStorage: () =>
      windows.withPage(async (page) => {
        await page.send("Storage.clearDataForOrigin", { origin: PAGE_ORIGIN, storageTypes: "local_storage" });
      }),
    close: () => windows.close(),
  };
}
