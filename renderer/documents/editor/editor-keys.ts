import { topDialogOverlay } from "../../kit/dialog/focus.ts";
import type { Confirm } from "../../kit/question/confirm.ts";
import { isShortcutRecordingActive, shortcutFromEvent } from "../../state/shortcut-bindings.ts";
import { closeFile } from "../close-file.ts";
import { getActiveDocument } from "../document-store.ts";
import { saveFile } from "../save-file.ts";

const EDITOR_KEYS = new Map<string, (id: string, confirm: Confirm) => Promise<unknown>>([
  ["Ctrl+S", saveFile],
  ["Ctrl+W", closeFile],
]);

let isWatching = false;

/**
 * Whether the editor takes this key, wherever the focus is. The workbench's shortcuts see it first and leave it alone.
 */
export const isEditorKey = (event: KeyboardEvent): boolean =>
  isWatching && EDITOR_KEYS.has(shortcutFromEvent(event)) && !topDialogOverlay() && !isShortcutRecordingActive();

/** Handles the editor's keys until the function returned is called. */
export function watchEditorKeys(confirm: Confirm): () => void {
  const handleKey = (event: KeyboardEvent) => {
    const document = getActiveDocument();
    if (!document || !isEditorKey(event)) return;
    event.preventDefault();
    event.stopPropagation();
    if (!event.repeat) void EDITOR_KEYS.get(shortcutFromEvent(event))?.(document.id, confirm);
  };
  isWatching = true;
  window.addEventListener("keydown", handleKey, true);
  return () => {
    isWatching = false;
    window.removeEventListener("keydown", handleKey, true);
  };
}
