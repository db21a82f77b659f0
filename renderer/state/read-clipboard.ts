import { t } from "../texts/index.ts";
import { notify } from "./notify.ts";

/**
 * The clipboard's text. Without one the user reads why, and what he types next must not run as if it had been pasted. The
 * browser's own paste would hold up the page for minutes when the program that owns the clipboard hangs; the core gives
 * up sooner.
 */
export async function readClipboard(): Promise<string | undefined> {
  const text = await window.zyravik.system.clipboardRead().catch(() => undefined);
  if (!text) notify("error", t(text === "" ? "terminal.clipboardEmpty" : "terminal.clipboardUnreadable"));
  return text || undefined;
}
