import fs from "node:fs";
import path from "node:path";
import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { installation } from "../../desktop/installation.ts";
import type { Desktop, Tray } from "../../desktop/types.ts";
import { sendToPage } from "../ipc/pages.ts";
import { Q } from "./logs.ts";
import { getAliveWindow, requestQuit } from "./quitting.ts";

const ICONS_DIR = path.join(installation.resourcesDirectory, "icons");
export const APP_ICON = path.join(ICONS_DIR, process.platform === "win32" ? "icon.ico" : "icon.png");

export async function createTray(desktop: Desktop): Promise<Tray | null> {
  const trayIcon = path.join(ICONS_DIR, "tray.png");
  const iconPath = [trayIcon, APP_ICON].find((file) => fs.existsSync(file));
  if (!iconPath) {
    Q(`createTray skipped: icon unavailable (${trayIcon})`);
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
      { label: "显示窗口", onClick: showWindow },
      { label: "新建连接", onClick: createConnection },
      "separator",
      { label: "退出", onClick: () => void requestQuit() },
    ],
    onDoubleClick: showWindow,
  });
  if (tray) Q("createTray OK");
  return tray;
}
