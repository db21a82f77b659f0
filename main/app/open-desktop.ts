import { startDesktop } from "../../desktop/desktop.ts";
import { askInSystemBox } from "../../desktop/system-boxes.ts";
import { type Desktop, DesktopMissingError, type DesktopOptions } from "../../desktop/types.ts";
import { isTrustedRendererUrl, openExternalIfAllowed } from "../ipc/own-page.ts";
import { getStoreDir } from "../utils/data-directory.ts";
import { type Language, languageIn, languagesIn } from "../utils/language.ts";
import { debugLog, logLifeCycle } from "../utils/logs.ts";
import { developmentVariable } from "../utils/places.ts";
import { forceQuit, keepUntilQuit } from "../windows/quitting.ts";
import { endFailedStart } from "./failed-start.ts";
import { APP_ICON } from "./icons.ts";

const LOST_WINDOWS = {
  "zh-CN": {
    problem: "窗口无法重新显示，因为浏览器一再意外结束，可能是内存不足。",
    consequence: "会话仍在继续。关闭窗口将断开会话，未保存的修改会丢失。",
    yes: "关闭窗口",
    no: "重试",
  },
  "en-US": {
    problem: "The windows cannot be shown again, because the browser keeps ending, perhaps for want of memory.",
    consequence: "Their sessions go on. Closing the windows disconnects them, and unsaved changes are lost.",
    yes: "Close Windows",
    no: "Try Again",
  },
} satisfies Record<Language, object>;

/**
 * Starts the browser, which ends when the application quits. The properties of `pages` are read only when they are
 * needed, because the core may not be loaded yet.
 */
export function openDesktop(
  profileDirectory: string,
  pages: Pick<DesktopOptions, "bridgeScript" | "answerRequest" | "firstWindow" | "mayEndSession">,
): Desktop {
  const devtoolsPort = developmentVariable("ZYRAVIK_DEVTOOLS_PORT");
  const desktop = startDesktop({
    profileDirectory,
    get firstWindow() {
      return pages.firstWindow;
    },
    get bridgeScript() {
      return pages.bridgeScript;
    },
    answerRequest: pages.answerRequest,
    mayEndSession: pages.mayEndSession,
    isOwnPage: isTrustedRendererUrl,
    openOutside: openExternalIfAllowed,
    iconPath: APP_ICON,
    devtoolsPort: devtoolsPort === undefined ? undefined : Number(devtoolsPort),
    mayTryAgain,
    onDisplayEnded() {
      logLifeCycle("the display has ended");
      void forceQuit();
    },
    log: (text) => debugLog("desktop", text),
  });
  // Read now, because the core writes the default settings while the browser starts.
  const languages = languagesIn(getStoreDir());
  desktop.started.catch((error) => {
    if (!(error instanceof DesktopMissingError)) throw error;
    return endFailedStart({ "zh-CN": error.chinese, "en-US": error.message }, languages);
  });
  keepUntilQuit({ desktop });
  return desktop;
}

/** Asks the user whether to try again or to close the windows. Their sessions continue in the core until then. */
async function mayTryAgain(failure?: Error): Promise<boolean> {
  const language = languageIn(getStoreDir());
  const { problem, consequence, yes, no } = LOST_WINDOWS[language];
  const reason = failure instanceof DesktopMissingError && (language === "en-US" ? failure.message : failure.chinese);
  const text = [problem, reason, consequence].filter(Boolean).join("\n\n");
  return !(await askInSystemBox({ title: "Zyravik", text, yes, no }));
}
