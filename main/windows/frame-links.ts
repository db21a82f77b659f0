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

/** A link in a previewed file can lie unseen over a whole page, so nothing opens before the user has seen where it leads. */
export function askBeforeFrameLinks(window: AppWindow, desktop: Desktop, readLanguage: () => Promise<Language>): void {
  let isAsking = false;

  async function ask(address: string): Promise<void> {
    const box = { type: "question", title: "Zyravik", detail: shownAddress(address), owner: window } as const;
    if ((await desktop.showMessageBox({ ...box, ...TEXTS[await readLanguage()] })) === OPEN_BUTTON)
      openExternalIfAllowed(address);
  }

  window.on("frameLink", (address) => {
    if (isAsking || !isExternalAddress(address)) return;
    isAsking = true;
    ask(address)
      .catch((error) => debugLog("[window]", messageOf(error)))
      .finally(() => {
        isAsking = false;
      });
  });
}
