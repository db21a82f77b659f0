import { showErrorBox } from "../../desktop/system.ts";
import { isInstallerWaiting } from "../update/first-start.ts";
import { recordCrash } from "../utils/logs.ts";

/** Says why the application cannot start, and ends it. */
export async function endFailedStart(reason: string): Promise<never> {
  recordCrash("start", reason);
  // A box would keep the process alive, and with it the installer from rolling back.
  if (isInstallerWaiting()) console.error(reason);
  else await showErrorBox("Zyravik 无法启动", reason);
  process.exit(1);
}
