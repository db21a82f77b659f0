import { installation } from "../../desktop/installation.ts";
import { createDesktopShortcut } from "../../desktop/system.ts";
import type { Desktop } from "../../desktop/types.ts";
import type { SettingsStore } from "../store/settings-store.ts";
import { messageOf } from "../utils/logs.ts";

/** Offers a shortcut on the desktop when the installation has been moved since the last start. */
export async function offerDesktopShortcut(desktop: Desktop, settingsStore: SettingsStore): Promise<void> {
  if (!installation.isInstalled) return;
  const { executablePath } = installation;
  const { lastExePath } = await settingsStore.get();
  if (lastExePath === executablePath) return;
  const answer = lastExePath && (await askForShortcut(desktop));
  await settingsStore.change((settings) => Object.assign(settings, { lastExePath: executablePath }));
  if (answer === 0) await createDesktopShortcut().catch((error) => reportFailure(desktop, error));
}

const reportFailure = (desktop: Desktop, error: unknown) =>
  desktop.showMessageBox({
    type: "error",
    title: "Zyravik",
    message: "无法创建桌面快捷方式",
    detail: messageOf(error),
    buttons: ["好"],
  });

const askForShortcut = (desktop: Desktop) =>
  desktop.showMessageBox({
    type: "question",
    title: "Zyravik",
    message: "检测到应用位置已更改",
    detail: "是否在桌面创建快捷方式？",
    buttons: ["创建", "取消"],
    defaultButton: 0,
    cancelButton: 1,
  });
