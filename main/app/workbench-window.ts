import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { DEFAULT_SETTINGS } from "../../bridge/records/default-settings.ts";
import type { AppSettings } from "../../bridge/records/settings.ts";
import { Restarts } from "../../desktop/restarts.ts";
import type { AppWindow, Desktop } from "../../desktop/types.ts";
import { attachPage } from "../ipc/frame.ts";
import { sendToPage } from "../ipc/pages.ts";
import { expectNewBrowser } from "../store/page-storage.ts";
import type { SettingsStore } from "../store/settings-store.ts";
import type { Language } from "../utils/language.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { installWindowCloseGuard } from "../windows/closing.ts";
import { askBeforeFrameLinks } from "../windows/frame-links.ts";
import { offerToCloseWhenHung } from "../windows/hung-window.ts";
import { installWindowMoveStateSync } from "../windows/window-movement.ts";

const LEVEL_LETTERS = { debug: "V", info: "I", warning: "W", error: "E" } as const;
export const BACKGROUND_COLORS = { light: "#ffffff", dark: "#151719" } as const;

type Query = Record<string, string | undefined>;

/**
 * Sets up a window of the workbench: connects its page to the core, asks before it closes, and reloads the page after a
 * crash. The parameters in `identity` are kept in the page's address then.
 */
export function installWorkbench(
  window: AppWindow,
  desktop: Desktop,
  settingsStore: SettingsStore,
  identity: Query = {},
): void {
  attachPage(window);
  installWindowCloseGuard(window);
  const readLanguage = async () => (await readSettings(settingsStore)).language;
  offerToCloseWhenHung(window, desktop, readLanguage);
  askBeforeFrameLinks(window, desktop, readLanguage);
  installWindowMoveStateSync(window);
  reportMaximizing(window);
  window.on("frameHung", () => sendToPage(window.id, IPC_CHANNELS.SYSTEM_FRAME_HUNG));
  if (process.env.ZYRAVIK_DEBUG === "1") {
    window.on("console", (level, text) => console.log(`[RENDERER] [${LEVEL_LETTERS[level]}] ${text}`));
  }
  bringPageBack(window, desktop, settingsStore, identity);
}

/**
 * Returns the address of a window's page. It contains the theme and the language, so that the page is drawn with them
 * from the start. Parameters without a value are left out.
 */
export function pageAddress({ theme, language }: Pick<AppSettings, "theme" | "language">, query: Query = {}): string {
  const pairs = Object.entries({ ...query, theme, lang: language }).filter(([, value]) => value);
  return `/?${new URLSearchParams(pairs)}`;
}

/**
 * Reloads the page when its process or the whole browser has ended, for example for lack of memory. The sessions
 * continue in the core.
 */
function bringPageBack(window: AppWindow, desktop: Desktop, settingsStore: SettingsStore, identity: Query) {
  const restarts = new Restarts();
  let crashCount = 0;
  let isThere = true;
  async function reload() {
    const crash = ++crashCount;
    isThere = false;
    const isBrowserNew = !window.url;
    if (isBrowserNew) expectNewBrowser();
    else debugLog("window", "the page's process has ended");
    // If the browser has ended, the desktop itself waits before it starts another one.
    while (!isBrowserNew && !(await restarts.wait())) {
      if (await isGivenUp(window, desktop, settingsStore)) return window.destroy();
    }
    // Meanwhile the browser may have ended as well, or the user may have reloaded the page from the browser's error
    // page.
    if (crash !== crashCount || isThere) return;
    await window.load(pageAddress(await readSettings(settingsStore), { ...identity, reopened: "1" }));
  }
  window.on("ready", () => {
    isThere = true;
    restarts.noteRunning();
  });
  window.on("crashed", () => {
    reload().catch((error) => debugLog("window", `the page could not be reloaded: ${messageOf(error)}`));
  });
}

const CLOSE_BUTTON = 1;
const CRASHED_TEXTS = {
  "zh-CN": {
    message: "窗口无法重新显示",
    detail: "其页面一再意外结束，可能是内存不足。会话仍在继续；关闭窗口将断开会话，未保存的修改会丢失。",
    buttons: ["重试", "关闭窗口"],
  },
  "en-US": {
    message: "The window cannot be shown again",
    detail:
      "Its page keeps ending, perhaps for want of memory. Its sessions go on. Closing it disconnects them, and unsaved " +
      "changes are lost.",
    buttons: ["Try Again", "Close Window"],
  },
} satisfies Record<Language, object>;

async function isGivenUp(owner: AppWindow, desktop: Desktop, settingsStore: SettingsStore): Promise<boolean> {
  const texts = CRASHED_TEXTS[(await readSettings(settingsStore)).language];
  const box = { type: "warning", title: "Zyravik", ...texts, cancelButton: 0, owner } as const;
  return (await desktop.showMessageBox(box)) === CLOSE_BUTTON;
}

/**
 * Returns the defaults if the settings cannot be read. The window has to open all the same, because only there can the
 * user learn of the problem.
 */
export async function readSettings(settingsStore: SettingsStore): Promise<AppSettings> {
  try {
    return await settingsStore.get();
  } catch (error) {
    debugLog("window", messageOf(error));
    return DEFAULT_SETTINGS;
  }
}

function reportMaximizing(window: AppWindow) {
  let wasMaximized = false;
  window.on("stateChanged", (state) => {
    const isMaximized = state === "maximized";
    if (isMaximized !== wasMaximized) sendToPage(window.id, IPC_CHANNELS.WINDOW_MAXIMIZE_STATE, isMaximized);
    wasMaximized = isMaximized;
  });
}
