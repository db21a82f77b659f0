/*
 * Every desktop has a Chromium-family browser that its vendor keeps up to date, so none is shipped. It runs in app
 * mode with a profile of its own, reaches the loopback address and no other, and is driven by the DevTools protocol
 * over a pipe. The price: windows keep the system's frame, cannot start hidden, and need that browser to be installed.
 *
 * What needs no window, such as opening a file, the key ring or the single-instance lock, is in the functions of the
 * other files beside this one. The folders below are closed to the core.
 */
import { Browsers } from "./browsers.ts";
import { showMessageBox } from "./dialogs/message-box.ts";
import { pickFile, pickFileOrFolder, pickFiles, pickFolder, pickSavePath } from "./dialogs/pickers.ts";
import { followDesktopSession } from "./display/session-manager.ts";
import { readDisplays } from "./displays.ts";
import { type Desktop, type DesktopOptions, PAGE_ORIGIN, type PageRules, type WindowOptions } from "./types.ts";
import type { BrowserWindows } from "./window/browser-windows.ts";
import { Clipboard } from "./window/clipboard.ts";

/** Starts the browser and returns at once. Whatever needs the browser waits until it has started. */
export function startDesktop(options: DesktopOptions): Desktop {
  const log = options.log ?? (() => {});
  const browsers = new Browsers(options, log);
  const withPage: BrowserWindows["withPage"] = async (work, asking) => (await browsers.inUse).withPage(work, asking);
  const openWindow = async (window: WindowOptions, rules: PageRules) => (await browsers.inUse).open(window, rules);
  const clipboard = new Clipboard();
  const leaveSession = options.mayEndSession && followDesktopSession(options);
  return {
    started: browsers.started,
    createWindow: (window) => openWindow(window, options),
    get windows() {
      return browsers.windows;
    },
    showMessageBox: (box) => showMessageBox(openWindow, box, options),
    pickFile,
    pickFiles,
    pickFolder,
    pickFileOrFolder,
    pickSavePath,
    readClipboard: async (asking) => {
      await (await browsers.inUse).handledInput();
      return clipboard.read((work) => withPage(work, asking), browsers.displayServer);
    },
    writeClipboard: (text, asking) => clipboard.write((work) => withPage(work, asking), text, browsers.displayServer),
    createTray: async (tray) => (await import("./tray/tray.ts")).createTray(tray, log),
    setDarkFrames: (isDark) => browsers.setDarkFrames(isDark),
    displays: () => withPage(readDisplays),
    clearPageStorage: () =>
      withPage(async (page) => {
        await page.send("Storage.clearDataForOrigin", { origin: PAGE_ORIGIN, storageTypes: "local_storage" });
      }),
    close: () => {
      leaveSession?.();
      return browsers.close();
    },
  };
}
