import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { DEFAULT_SETTINGS } from "../../bridge/records/default-settings.ts";
import type { AppSettings } from "../../bridge/records/settings.ts";
import type { AppWindow, Desktop } from "../../desktop/types.ts";
import { attachPage } from "../ipc/frame.ts";
import { sendToPage } from "../ipc/pages.ts";
import type { SettingsStore } from "../store/settings-store.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { installWindowCloseGuard } from "../windows/closing.ts";
import { offerToCloseWhenHung } from "../windows/hung-window.ts";
import { installWindowMoveStateSync } from "../windows/window-movement.ts";

const SAVE_SIZE_AFTER_MS = 400;
/** A page that ends again sooner would do so for ever. The browser shows a button there that loads it once more. */
const COMES_BACK_AFTER_MS = 10_000;
const LEVEL_LETTERS = { debug: "V", info: "I", warning: "W", error: "E" } as const;
const BACKGROUND_COLORS = { light: "#ffffff", dark: "#151719" } as const;

/** What every window of the workbench gets: its page's way to the core, and the question before it closes. */
export function installWorkbench(window: AppWindow, desktop: Desktop, settingsStore: SettingsStore): void {
  attachPage(window);
  installWindowCloseGuard(window);
  offerToCloseWhenHung(window, desktop, async () => (await readSettings(settingsStore)).language);
  installWindowMoveStateSync(window);
}

export async function createMainWindow(desktop: Desktop, settingsStore: SettingsStore): Promise<AppWindow> {
  const { theme, language, window: size } = await readSettings(settingsStore);
  const window = await desktop.createWindow({
    title: "Zyravik",
    width: size.width,
    height: size.height,
    minWidth: 900,
    minHeight: 600,
    backgroundColor: BACKGROUND_COLORS[theme],
  });
  installWorkbench(window, desktop, settingsStore);
  rememberSize(window, settingsStore);
  reportMaximizing(window);
  if (process.env.ZYRAVIK_DEBUG === "1") {
    window.on("console", (level, text) => console.log(`[RENDERER] [${LEVEL_LETTERS[level]}] ${text}`));
  }
  bringPageBack(window, settingsStore);
  await window.load(pageAddress({ theme, language }));
  return window;
}

/** The page's first frame already has the theme and the language. */
const pageAddress = ({ theme, language }: Pick<AppSettings, "theme" | "language">) =>
  `/?theme=${theme}&lang=${language}`;

/** The page's process can end by itself, for want of memory for example. The sessions live on in the core. */
function bringPageBack(window: AppWindow, settingsStore: SettingsStore) {
  let cameBackAt = 0;
  const reload = async () => {
    debugLog("[window] the page's process has ended");
    if (Date.now() - cameBackAt < COMES_BACK_AFTER_MS) return;
    cameBackAt = Date.now();
    await window.load(pageAddress(await readSettings(settingsStore)));
  };
  window.on("crashed", () => {
    reload().catch((error) => debugLog(`[window] the page could not be reloaded: ${messageOf(error)}`));
  });
}

/** Settings that cannot be read keep no window from opening: only there can the user learn of them. */
async function readSettings(settingsStore: SettingsStore): Promise<Pick<AppSettings, "theme" | "language" | "window">> {
  try {
    return await settingsStore.get();
  } catch (error) {
    debugLog(`[window] ${messageOf(error)}`);
    return DEFAULT_SETTINGS;
  }
}

function rememberSize(window: AppWindow, settingsStore: SettingsStore) {
  let timer: NodeJS.Timeout | undefined;
  const save = async () => {
    try {
      const { width, height } = await window.bounds();
      if (!window.isDestroyed)
        await settingsStore.change((settings) => Object.assign(settings.window, { width, height }));
    } catch (error) {
      debugLog(`[window] ${messageOf(error)}`); // the size saved before stays
    }
  };
  window.on("resized", () => {
    clearTimeout(timer);
    timer = setTimeout(save, SAVE_SIZE_AFTER_MS);
  });
  window.on("closed", () => clearTimeout(timer));
}

function reportMaximizing(window: AppWindow) {
  let wasMaximized = false;
  window.on("stateChanged", (state) => {
    const isMaximized = state === "maximized";
    if (isMaximized !== wasMaximized) sendToPage(window.id, IPC_CHANNELS.WINDOW_MAXIMIZE_STATE, isMaximized);
    wasMaximized = isMaximized;
  });
}
