import { startDesktop } from "../../desktop/desktop.ts";
import { type Desktop, DesktopMissingError, type DesktopOptions } from "../../desktop/types.ts";
import { isTrustedRendererUrl, openExternalIfAllowed } from "../ipc/own-page.ts";
import { getStoreDir } from "../utils/data-directory.ts";
import { languageIn } from "../utils/language.ts";
import { debugLog } from "../utils/logs.ts";
import { developmentVariable } from "../utils/places.ts";
import { keepUntilQuit } from "../windows/quitting.ts";
import { endFailedStart } from "./failed-start.ts";
import { APP_ICON } from "./icons.ts";

/** Starts the browser, which ends when the application quits. The bridge script is read when a window opens. */
export function openDesktop(
  profileDirectory: string,
  pages: Pick<DesktopOptions, "bridgeScript" | "answerRequest" | "firstWindow">,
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
    isOwnPage: isTrustedRendererUrl,
    openOutside: openExternalIfAllowed,
    iconPath: APP_ICON,
    devtoolsPort: devtoolsPort === undefined ? undefined : Number(devtoolsPort),
    log: (text) => debugLog("[desktop]", text),
  });
  desktop.started.catch((error) => {
    if (!(error instanceof DesktopMissingError)) throw error;
    const language = languageIn(getStoreDir());
    return endFailedStart(language === "en-US" ? error.message : error.chinese, language);
  });
  keepUntilQuit({ desktop });
  return desktop;
}
