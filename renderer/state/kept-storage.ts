import { onLeaving } from "./before-leaving.ts";

/** Written when the core has a copy of all that an older version stored. */
const COPIED_KEY = "zyravik.copied";
const COPY_DELAY_MS = 1000;

let changed: Record<string, string> = {};
let timer: ReturnType<typeof setTimeout> | undefined;

/**
 * Puts a value into the page's storage, and soon after into the data directory as well: the storage itself stays on
 * this computer, while a portable copy of the program goes on to another one.
 */
export function keepStored(key: string, value: string): void {
  localStorage.setItem(key, value);
  changed[key] = value;
  clearTimeout(timer);
  timer = setTimeout(copyChanged, COPY_DELAY_MS);
}

function copyChanged(): void {
  clearTimeout(timer);
  if (Object.keys(changed).length > 0) window.zyravik.store.keepPageStorage(changed);
  changed = {};
}

// One step later, because other functions that are called at the same moment may still call `keepStored`.
onLeaving(() => Promise.resolve().then(copyChanged));

export function copyFormerStorage(): void {
  if (localStorage.getItem(COPIED_KEY)) return;
  changed = { ...localStorage, ...changed };
  copyChanged();
  localStorage.setItem(COPIED_KEY, "1");
}
