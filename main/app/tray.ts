import fs from "node:fs";
import path from "node:path";
import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import type { Desktop, Tray } from "../../desktop/types.ts";
import { sendToPage } from "../ipc/pages.ts";
import type { SettingsStore } from "../store/settings-store.ts";
import { onStoredChange } from "../utils/data-directory.ts";
import type { Language } from "../utils/language.ts";
import { logLifeCycle } from "../utils/logs.ts";
import { SerialQueue } from "../utils/serial-queue.ts";
import { requestQuit } from "../windows/closing.ts";
import { getAliveWindow, isEnding, keepUntilQuit } from "../windows/quitting.ts";
import { APP_ICON, ICONS_DIR } from "./icons.ts";
import { readSettings } from "./workbench-window.ts";

const TEXTS = {
  "zh-CN": { show: "显示窗口", connect: "新建连接", quit: "退出" },
  "en-US": { show: "Show Window", connect: "New Connection", quit: "Quit" },
} satisfies Record<Language, object>;

/** Shows the icon until the application quits. A change of the language replaces it, because panels keep its menu. */
export async function showTray(desktop: Desktop, settingsStore: SettingsStore): Promise<void> {
  const changes = new SerialQueue();
  let shown: { language: Language; tray: Tray | null } | undefined;
  const follow = async () => {
    const { language } = await readSettings(settingsStore);
    if (isEnding() || language === shown?.language) return;
    shown?.tray?.destroy();
    shown = { language, tray: await createTray(desktop, language) };
    keepUntilQuit({ tray: shown.tray });
  };
  onStoredChange((name) => name === "settings" && void changes.run(follow));
  await changes.run(follow);
}

async function createTray(desktop: Desktop, language: Language): Promise<Tray | null> {
  const texts = TEXTS[language];
  const trayIcon = path.join(ICONS_DIR, "tray.png");
  const iconPath = [trayIcon, APP_ICON].find((file) => fs.existsSync(file));
  if (!iconPath) {
    logLifeCycle(`createTray skipped: icon unavailable (${trayIcon})`);
    return null;
  }
  const showWindow = () => void getAliveWindow()?.focus();
  const createConnection = () => {
    const window = getAliveWindow();
    if (!window) return;
    void window.focus();
    sendToPage(window.id, IPC_CHANNELS.SYSTEM_MENU_ACTION, "new-connection");
  };
  const tray = await desktop.createTray({
    iconPath,
    tooltip: "Zyravik",
    items: [
      { label: texts.show, onClick: showWindow },
      { label: texts.connect, onClick: createConnection },
      "separator",
      { label: texts.quit, onClick: () => void requestQuit() },
    ],
    onDoubleClick: showWindow,
  });
  if (tray) logLifeCycle("createTray OK");
  return tray;
}
