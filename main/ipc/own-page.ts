import { openAddress } from "../../desktop/system.ts";
import { PAGE_ORIGIN } from "../../desktop/types.ts";
import { debugLog, messageOf } from "../utils/logs.ts";

/** Only the application's own page may reach the core and stay in a window, whatever query its address carries. */
export function isTrustedRendererUrl(address: string): boolean {
  const url = URL.parse(address);
  return url?.origin === PAGE_ORIGIN && url.pathname === "/";
}

/** Links in a page, also those that a server printed, open outside: on the web or as mail, and nothing else. */
export function openExternalIfAllowed(address: string): void {
  if (!["http:", "https:", "mailto:"].includes(URL.parse(address)?.protocol ?? "")) return;
  openAddress(address).catch((error) => debugLog("[window]", messageOf(error)));
}
