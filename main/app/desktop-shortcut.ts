/*
 * Compares the path of the running program with the one in the settings, and asks about a shortcut
 * if they differ. The new path is stored after the answer but before the shortcut is created, so
 * neither a refusal nor a failure brings the question back at the next start.
 */
import { createDesktopShortcut } from "../../desktop/desktop-entries.ts";
import { installation } from "../../desktop/installation.ts";
import type { Desktop } from "../../desktop/types.ts";
import type { SettingsStore } from "../store/settings-store.ts";
import type { Language } from "../utils/language.ts";
import { messageOf } from "../utils/logs.ts";

const TEXTS = {
  "zh-CN": {
    question: { message: "检测到应用位置已更改", detail: "是否在桌面创建快捷方式？", buttons: ["创建", "取消"] },
    failure: { message: "无法创建桌面快捷方式", buttons: ["好"] },
  },
  "en-US": {
    question: {
      message: "The application has been moved",
      detail: "Create a shortcut on the desktop?",
      buttons: ["Create", "Cancel"],
    },
    failure: { message: "The desktop shortcut could not be created", buttons: ["OK"] },
  },
} satisfies Record<Language, object>;

/** Offers a shortcut on the desktop when the installation has been moved since the last start. */
export async function offerDesktopShortcut(desktop: Desktop, settingsStore: SettingsStore): Promise<void> {
  if (!installation.isInstalled) return;
  const { executablePath } = installation;
  const { lastExePath, language } = await settingsStore.get();
  if (lastExePath === executablePath) return;
  const texts = TEXTS[language];
  // Both numbers are indexes into `buttons`, so creating must stay the first button in each
  // language.
  const question = {
    type: "question",
    title: "Zyravik",
    ...texts.question,
    defaultButton: 0,
    cancelButton: 1,
  } as const;
  // On the first start no path is stored, so no box appears and `answer` takes that empty value.
  // The strict comparison with 0 below keeps it from counting as consent.
  const answer = lastExePath && (await desktop.showMessageBox(question));
  await settingsStore.change((settings) => Object.assign(settings, { lastExePath: executablePath }));
  if (answer === 0)
    await createDesktopShortcut().catch((error) =>
      desktop.showMessageBox({ type: "error", title: "Zyravik", ...texts.failure, detail: messageOf(error) }),
    );
}
