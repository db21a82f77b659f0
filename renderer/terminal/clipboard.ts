import type { Terminal } from "@xterm/xterm";
import { useAppStore } from "../state/app-store.ts";
import { copyText } from "../state/copy-text.ts";
import { errorMessage } from "../state/error-message.ts";
import { readClipboard } from "../state/read-clipboard.ts";
import { t } from "../texts/index.ts";
import { pasteWhenRead } from "./terminal-input.ts";

/** Copies what is selected and says so. A notice isn't repeated while one with the same key is shown. */
export async function copySelection(terminal: Terminal, dedupeKey: string, failureKey?: string): Promise<void> {
  const text = terminal.getSelection();
  if (!text) return;
  const { addNotification } = useAppStore.getState();
  try {
    await copyText(text);
    addNotification({ type: "success", message: t("terminal.selectionCopied"), dedupeKey });
  } catch (reason) {
    const error = errorMessage(reason) || t("terminal.clipboardUnavailable");
    addNotification({ type: "error", message: t("terminal.copyFailed", { error }), dedupeKey: failureKey });
  }
}

/** Keys typed before the clipboard has answered are sent after its text. */
export function pasteClipboard(terminal: Terminal): void {
  terminal.focus();
  void pasteWhenRead(terminal, readClipboard());
}
