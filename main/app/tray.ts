import fs from "node:fs";
import path from "node:path";
import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import type { Desktop, Tray } from "../../desktop/types.ts";
import { sendToPage } from "../ipc/pages.ts";
import { logLifeCycle } from "../utils/logs.ts";
import { requestQuit } from "../windows/closing.ts";
import { getAliveWindow } from "../windows/quitting.ts";
import { APP_ICON, ICONS_DIR } from "./icons.ts";

export async function createTray(desktop: Desktop): Promise<Tray | null> {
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
      { label: "显示窗口", onClick: showWindow },
      { label: "新建连接", onClick: createConnection },
      "separator",
      { label: "退出", onClick: () => void requestQuit() },
    ],
    onDoubleClick: showWindow,
  });
  if (tray) logLifeCycle("createTray OK");
  return tray;
}
