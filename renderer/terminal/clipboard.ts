import type { Terminal } from "@xterm/xterm";
import { useAppStore } from "../state/app-store.ts";
import { errorMessage } from "../state/error-message.ts";
import { t } from "../texts/index.ts";
import { pasteIntoTerminal } from "./terminal-input.ts";

/** Copies what is selected and says so. A notice isn't repeated while one with the same key is shown. */
export async function copySelection(terminal: Terminal, dedupeKey: string, failureKey?: string): Promise<void> {
  const text = terminal.getSelection();
  if (!text) return;
  const { addNotification } = useAppStore.getState();
  try {
    await window.zyravik.system.clipboardWrite(text);
    addNotification({ type: "success", message: t("terminal.selectionCopied"), dedupeKey });
  } catch (reason) {
    const error = errorMessage(reason) || t("terminal.clipboardUnavailable");
    addNotification({ type: "error", message: t("terminal.copyFailed", { error }), dedupeKey: failureKey });
  }
}

export async function pasteClipboard(terminal: Terminal): Promise<void> {
  const text = await window.zyravik.system.clipboardRead().catch(() => "");
  pasteIntoTerminal(terminal, text);
}
