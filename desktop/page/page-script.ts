import { keepInputFromBrowser } from "./browser-input.ts";
import { learnFilePaths } from "./file-paths.ts";
import { reportGeometry } from "./geometry.ts";
import { stayOnPage } from "./leaving.ts";
import { PageCall } from "./page-call.ts";
import { openPort } from "./port.ts";

export interface PageScriptOptions {
  /** The name of the global function that calls the desktop. It is deleted before the page's own scripts run. */
  bindingName: string;
  /** The name of the global function through which the desktop sends messages to the page. */
  receiverName: string;
  /** The name of the global function through which the desktop learns of files and tells their paths. */
  filesName: string;
  /** The source of a function that receives the port and creates the object through which the page uses the core. */
  bridgeScript: string;
}

/**
 * Returns the script that runs in each document before the page's own scripts. In a frame inside the page it only
 * deletes the binding, so that the frame cannot reach the core. The functions are inserted as source code, so they must
 * not use anything that is defined outside them.
 */
export const pageScript = ({ bindingName, receiverName, filesName, bridgeScript }: PageScriptOptions): string => `{
  const desktop = globalThis.${bindingName};
  delete globalThis.${bindingName};
  if (globalThis === top) {
    const calls = ${JSON.stringify(PageCall)};
    const pathForFile = (${learnFilePaths})(calls, desktop, "${filesName}");
    const port = (${openPort})(calls, desktop, "${receiverName}", pathForFile);
    (${keepInputFromBrowser})();
    (${stayOnPage})(calls, desktop);
    desktop(calls.opened + location.href);
    (${reportGeometry})(calls, desktop);
    (${bridgeScript})(port);
  }
}`;
