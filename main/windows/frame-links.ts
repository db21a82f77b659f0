import { shownAddress } from "../../bridge/visible-text.ts";
import type { AppWindow, Desktop } from "../../desktop/types.ts";
import { isExternalAddress, openExternalIfAllowed } from "../ipc/own-page.ts";
import type { Language } from "../utils/language.ts";
import { debugLog, messageOf } from "../utils/logs.ts";

const OPEN_BUTTON = 0;

const TEXTS = {
  "zh-CN": { message: "打开文件中的链接？", buttons: ["打开", "取消"] },
  "en-US": { message: "Open the link in this file?", buttons: ["Open", "Cancel"] },
} satisfies Record<Language, object>;

/**
 * Asks before a link in a previewed file is opened. The link may be invisible and cover a whole page, so the user has
 * to see its address first.
 */
export function askBeforeFrameLinks(window: AppWindow, desktop: Desktop, readLanguage: () => Promise<Language>): void {
  let question: AbortController | undefined;

  async function ask(address: string, signal: AbortSignal): Promise<void> {
    const box = { type: "question", title: "Zyravik", detail: shownAddress(address), owner: window, signal } as const;
    const answer = await desktop.showMessageBox({ ...box, ...TEXTS[await readLanguage()] });
    if (answer === OPEN_BUTTON) openExternalIfAllowed(address, window.id);
  }

  window.on("frameLink", (address) => {
    if (!isExternalAddress(address)) return;
    // The previous box may be hidden behind the window, so a new one replaces it.
    question?.abort();
    question = new AbortController();
    ask(address, question.signal).catch((error) => debugLog("window", messageOf(error)));
  });
}
