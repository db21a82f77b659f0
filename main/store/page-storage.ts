import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { registerOn } from "../ipc/frame.ts";
import { createNamedStore } from "../utils/data-directory.ts";
import { debugLog, messageOf } from "../utils/logs.ts";

/**
 * A copy of what the pages keep in the browser's own storage: columns, transfer history, ping targets. The browser's
 * profile stays on its computer, and this copy goes wherever the data directory goes.
 */
const store = createNamedStore("page-storage");

export function registerPageStorageHandler(): void {
  registerOn(IPC_CHANNELS.STORE_KEEP_PAGE_STORAGE, (_event, changed) =>
    store.change((content) => Object.assign(content, changed)),
  );
}

let isBrowserNew = true;

/** Call this when another browser is started: the last one may have ended before it had written all to the disk. */
export function expectNewBrowser(): void {
  isBrowserNew = true;
}

/** Has the bridge script of a browser's first page put the copy into the storage before anything else. */
export function withPageStorage(bridgeScript: string): string {
  if (!isBrowserNew) return bridgeScript;
  isBrowserNew = false;
  try {
    const stored = Object.entries(store.read()).filter(([, value]) => typeof value === "string");
    if (stored.length === 0) return bridgeScript;
    return `(port) => { (${restore})(${JSON.stringify(stored)}); (${bridgeScript})(port); }`;
  } catch (error) {
    debugLog("page-storage", messageOf(error));
    return bridgeScript;
  }
}

/** Runs in the page, on every load. After the first one the browser's storage is newer. */
function restore(stored: [string, string][]) {
  try {
    if (sessionStorage.getItem("zyravik.restored")) return;
    sessionStorage.setItem("zyravik.restored", "1");
    for (const [key, value] of stored) localStorage.setItem(key, value);
  } catch {
    // A page of the browser's own has no storage.
  }
}
