import { showErrorBox } from "../../desktop/system-boxes.ts";
import { isInstallerWaiting } from "../update/first-start.ts";
import type { Language } from "../utils/language.ts";
import { recordCrash } from "../utils/logs.ts";

const TITLES: Record<Language, string> = { "zh-CN": "Zyravik 无法启动", "en-US": "Zyravik Cannot Start" };

/** Tells the user why the application cannot start, and ends the process. */
export async function endFailedStart(reasons: Record<Language, string>, languages: Language[]): Promise<never> {
  const reason = languages.map((language) => reasons[language]).join("\n\n");
  recordCrash("start", reason);
  // An error box would keep this process running, and the installer waits for its end before it rolls back.
  if (isInstallerWaiting()) console.error(reason);
  else await showErrorBox(languages.map((language) => TITLES[language]).join(" / "), reason);
  process.exit(1);
}
