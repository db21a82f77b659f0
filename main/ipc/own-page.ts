import { openAddress } from "../../desktop/system-files.ts";
import { PAGE_ORIGIN } from "../../desktop/types.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { sendToPage } from "./pages.ts";

/**
 * Whether the URL is the application's own page, with any query. No other page may use the core or stay open in a
 * window.
 */
export function isTrustedRendererUrl(address: string): boolean {
  const url = URL.parse(address);
  return url?.origin === PAGE_ORIGIN && url.pathname === "/";
}

/** Links may come from a server's output, so only these kinds are ever opened. */
export const isExternalAddress = (address: string): boolean =>
  ["http:", "https:", "mailto:"].includes(URL.parse(address)?.protocol ?? "");

/** Opens a link in the system's browser or mail program. If there is none, the window with the link says so. */
export function openExternalIfAllowed(address: string, windowId: number): void {
  if (!isExternalAddress(address)) return;
  openAddress(address).catch((error) => {
    debugLog("window", messageOf(error));
    sendToPage(windowId, "ipc:error", "open-link", messageOf(error));
  });
}
