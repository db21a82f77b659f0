import { mkdtempSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { startDesktop } from "../../desktop/desktop.ts";
import { type Desktop, DesktopMissingError, type DesktopOptions } from "../../desktop/types.ts";
import { isTrustedRendererUrl, openExternalIfAllowed } from "../ipc/own-page.ts";
import { debugLog } from "../utils/logs.ts";
import { developmentVariable } from "../utils/places.ts";
import { keepUntilQuit } from "../windows/quitting.ts";
import { APP_ICON } from "./icons.ts";

/** Starts the browser, which ends when the application quits. The bridge script is read when a window opens. */
export async function openDesktop(
  profileDirectory: string,
  pages: Pick<DesktopOptions, "bridgeScript" | "answerRequest">,
): Promise<Desktop> {
  const devtoolsPort = developmentVariable("ZYRAVIK_DEVTOOLS_PORT");
  try {
    const desktop = await startDesktop({
      profileDirectory,
      get bridgeScript() {
        return pages.bridgeScript;
      },
      answerRequest: pages.answerRequest,
      isOwnPage: isTrustedRendererUrl,
      openOutside: openExternalIfAllowed,
      iconPath: APP_ICON,
      devtoolsPort: devtoolsPort === undefined ? undefined : Number(devtoolsPort),
      log: (text) => debugLog("desktop", text),
    });
    keepUntilQuit({ desktop });
    return desktop;
  } catch (error) {
    if (!(error instanceof DesktopMissingError)) throw error;
    console.error(error.message);
    process.exit(1);
  }
}

/** The browser's profile belongs to one process at a time. */
export function createTemporaryProfile(): string {
  const profile = mkdtempSync(path.join(os.tmpdir(), "zyravik-browser-"));
  process.once("exit", () => {
    try {
      rmSync(profile, { recursive: true, force: true });
    } catch {
      // A browser that is still ending writes there; the system empties its temporary directory itself.
    }
  });
  return profile;
}
