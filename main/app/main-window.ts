import type { AppWindow, Desktop } from "../../desktop/types.ts";
import type { SettingsStore } from "../store/settings-store.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { BACKGROUND_COLORS, installWorkbench, pageAddress, readSettings } from "./workbench-window.ts";

const SAVE_SIZE_AFTER_MS = 400;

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
  await window.load(pageAddress({ theme, language }));
  return window;
}

function rememberSize(window: AppWindow, settingsStore: SettingsStore) {
  let timer: NodeJS.Timeout | undefined;
  const save = async () => {
    try {
      const { width, height } = await window.bounds();
      if (!window.isDestroyed)
        await settingsStore.change((settings) => Object.assign(settings.window, { width, height }));
    } catch (error) {
      debugLog("window", messageOf(error)); // the size that was saved last is kept
    }
  };
  window.on("resized", () => {
    clearTimeout(timer);
    timer = setTimeout(save, SAVE_SIZE_AFTER_MS);
  });
  window.on("closed", () => clearTimeout(timer));
}
