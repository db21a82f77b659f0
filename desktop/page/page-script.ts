import { keepInputFromBrowser } from "./browser-input.ts";
import { findFilePaths } from "./file-paths.ts";
import { reportGeometry } from "./geometry.ts";
import { stayOnPage } from "./leaving.ts";
import { PageCall } from "./page-call.ts";
import { openPort } from "./port.ts";

export interface PageScriptOptions {
  /** The function under which the page reaches the desktop. The page's own scripts never see it. */
  bindingName: string;
  /** The global under which the desktop finds the page's port. */
  receiverName: string;
  hasSystemFrame: boolean;
  /** The text of a function that takes the port and gives the page its object for the core. */
  bridgeScript: string;
}

/**
 * Runs in each document before the page's own scripts; frames inside the page get nothing of it. Its functions travel as
 * their own text, so they use nothing from outside themselves.
 */
export const pageScript = ({ bindingName, receiverName, hasSystemFrame, bridgeScript }: PageScriptOptions): string => `{
  const desktop = globalThis.${bindingName};
  delete globalThis.${bindingName};
  if (globalThis === top) {
    const calls = ${JSON.stringify(PageCall)};
    const pathForFile = (${findFilePaths})(calls, desktop);
    const port = (${openPort})(calls, desktop, "${receiverName}", pathForFile);
    (${keepInputFromBrowser})();
    (${stayOnPage})(calls, desktop);
    desktop(calls.opened + location.href);
    (${reportGeometry})(calls, desktop, ${hasSystemFrame});
    (${bridgeScript})(port);
  }
}`;
