import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { DEFAULT_SETTINGS } from "../../bridge/records/default-settings.ts";
import type { AppSettings } from "../../bridge/records/settings.ts";
import type { AppWindow, Desktop } from "../../desktop/types.ts";
import { attachPage } from "../ipc/frame.ts";
import { sendToPage } from "../ipc/pages.ts";
import { expectNewBrowser } from "../store/page-storage.ts";
import type { SettingsStore } from "../store/settings-store.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { installWindowCloseGuard } from "../windows/closing.ts";
import { offerToCloseWhenHung } from "../windows/hung-window.ts";
import { installWindowMoveStateSync } from "../windows/window-movement.ts";

/** A page that ends again sooner would do so for ever. The browser shows a button there that loads it once more. */
const COMES_BACK_AFTER_MS = 10_000;
const LEVEL_LETTERS = { debug: "V", info: "I", warning: "W", error: "E" } as const;
export const BACKGROUND_COLORS = { light: "#ffffff", dark: "#151719" } as const;

type Query = Record<string, string | undefined>;

/**
 * What every window of the workbench gets: its page's way to the core, the question before it closes, and a new page
 * after a crash, whose address keeps the keys of `identity`.
 */
export function installWorkbench(
  window: AppWindow,
  desktop: Desktop,
  settingsStore: SettingsStore,
  identity: Query = {},
): void {
  attachPage(window);
  installWindowCloseGuard(window);
  offerToCloseWhenHung(window, desktop, async () => (await readSettings(settingsStore)).language);
  installWindowMoveStateSync(window);
  reportMaximizing(window);
  window.on("frameHung", () => sendToPage(window.id, IPC_CHANNELS.SYSTEM_FRAME_HUNG));
  if (process.env.ZYRAVIK_DEBUG === "1") {
    window.on("console", (level, text) => console.log(`[RENDERER] [${LEVEL_LETTERS[level]}] ${text}`));
  }
  bringPageBack(window, settingsStore, identity);
}

/** The page's first frame already has the theme and the language. Keys without a value are left out. */
export function pageAddress({ theme, language }: Pick<AppSettings, "theme" | "language">, query: Query = {}): string {
  const pairs = Object.entries({ ...query, theme, lang: language }).filter(([, value]) => value);
  return `/?${new URLSearchParams(pairs)}`;
}

/** The page's process or the whole browser can end, for want of memory for example. The sessions live on in the core. */
function bringPageBack(window: AppWindow, settingsStore: SettingsStore, identity: Query) {
  let cameBackAt = 0;
  const reload = async () => {
    const isBrowserNew = !window.url;
    if (isBrowserNew) expectNewBrowser();
    else debugLog("[window]", "the page's process has ended");
    if (!isBrowserNew && Date.now() - cameBackAt < COMES_BACK_AFTER_MS) return;
    cameBackAt = Date.now();
    const query = { ...identity, reopened: isBrowserNew ? "1" : undefined };
    await window.load(pageAddress(await readSettings(settingsStore), query));
  };
  window.on("crashed", () => {
    reload().catch((error) => debugLog("[window]", `the page could not be reloaded: ${messageOf(error)}`));
  });
}

/** Settings that cannot be read keep no window from opening: only there can the user learn of them. */
export async function readSettings(settingsStore: SettingsStore): Promise<AppSettings> {
  try {
    return await settingsStore.get();
  } catch (error) {
    debugLog("[window]", messageOf(error));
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
