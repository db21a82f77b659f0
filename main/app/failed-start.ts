import { showErrorBox } from "../../desktop/system-boxes.ts";
import { isInstallerWaiting } from "../update/first-start.ts";
import type { Language } from "../utils/language.ts";
import { recordCrash } from "../utils/logs.ts";

/** Tells the user why the application cannot start, and ends the process. */
export async function endFailedStart(reason: string, language: Language): Promise<never> {
  recordCrash("start", reason);
  // An error box would keep this process running, and the installer waits for its end before it rolls back.
  if (isInstallerWaiting()) console.error(reason);
  else await showErrorBox(language === "en-US" ? "Zyravik Cannot Start" : "Zyravik 无法启动", reason);
  process.exit(1);
}
