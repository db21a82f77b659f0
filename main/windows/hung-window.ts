import { setTimeout as sleep } from "node:timers/promises";
import type { AppWindow, Desktop } from "../../desktop/types.ts";
import type { Language } from "../utils/language.ts";
import { debugLog, messageOf } from "../utils/logs.ts";

const ASK_AGAIN_AFTER_MS = 20_000;
const CLOSE_BUTTON = 1;

const TEXTS = {
  "zh-CN": {
    message: "窗口没有响应",
    detail: "关闭窗口将断开其中的会话，未保存的修改会丢失。",
    buttons: ["等待", "关闭窗口"],
  },
  "en-US": {
    message: "The window is not responding",
    detail: "Closing it disconnects its sessions, and unsaved changes are lost.",
    buttons: ["Wait", "Close Window"],
  },
} satisfies Record<Language, object>;

/**
 * Offers to close a window whose page does not respond, because its close button has no effect. The box is closed when
 * the page responds again.
 */
export function offerToCloseWhenHung(window: AppWindow, desktop: Desktop, readLanguage: () => Promise<Language>): void {
  let hang: AbortController | undefined;

  async function ask(signal: AbortSignal): Promise<void> {
    const box = { type: "warning", title: "Zyravik", cancelButton: 0, owner: window, signal } as const;
    while ((await desktop.showMessageBox({ ...box, ...TEXTS[await readLanguage()] })) !== CLOSE_BUTTON) {
      await sleep(ASK_AGAIN_AFTER_MS, undefined, { signal });
    }
    window.destroy();
  }

  window.on("unresponsive", () => {
    debugLog("window", `the page of window ${window.id} is not responding`);
    hang = new AbortController();
    const { signal } = hang;
    ask(signal).catch((error) => signal.aborted || debugLog("window", messageOf(error)));
  });
  window.on("responsive", () => hang?.abort());
}
