import type { KeyboardEvent } from "react";
import { closePreview, usePreviewStore } from "../../documents/preview/preview-store.ts";
import { latinKey } from "../../kit/keyboard-layout.ts";
import { getActiveSessionId, getCurrentPath } from "../../remote-fs/active-session.ts";
import { isSftpTextFile } from "../../remote-fs/file-types.ts";
import { goUp } from "../../remote-fs/navigation.ts";
import { usePopoverStore } from "../../transfers/list/popover-store.ts";
import { commands } from "../commands.ts";
import { getSftpNavigationIndex, isSftpContextMenuKey, menuPositionOf } from "../navigation-keys.ts";
import { reactsToPasteKey } from "../operations/file-clipboard.ts";
import { usePanelStore } from "../panel-store.ts";
import { isInTextField } from "../rename-field.tsx";
import { clearSearch, useSearchStore } from "../search.ts";
import { getSelection, getSingleSelectedEntry, getSortedFiles, indexOfPath } from "../shown-files.ts";
import { selectAll, selectFileIndex } from "./selection.ts";

interface ListView {
  columnCount: number;
  focusFileItem(index: number): void;
}

type KeyAction = (() => unknown) | undefined;

/** The keys of the file list. One that has nothing to act on is left to the browser. */
export function handleFileBrowserKeyDown(event: KeyboardEvent<HTMLElement>, view: ListView): void {
  if (isInTextField(event)) return;
  const item = (event.target as Element).closest<HTMLElement>("[data-path]");
  if (!item && event.target !== event.currentTarget) return;
  const action = item
    ? (entryAction(event, item, view) ?? selectionAction(event) ?? directoryAction(event))
    : (blankAreaAction(event) ?? directoryAction(event));
  if (!action) return;
  event.preventDefault();
  action();
}

const hasCommandKey = (event: KeyboardEvent): boolean => event.ctrlKey || event.metaKey;
const isCommand = (event: KeyboardEvent, letter: string): boolean =>
  hasCommandKey(event) && event.key.toLowerCase() === letter;

function blankAreaAction({ key, shiftKey, currentTarget }: KeyboardEvent<HTMLElement>): KeyAction {
  if (!isSftpContextMenuKey(key, shiftKey)) return undefined;
  return () => commands.openContextMenu(null, false, ...menuPositionOf(currentTarget));
}

/** Keys that act on the focused entry. */
function entryAction(event: KeyboardEvent, item: HTMLElement, { columnCount, focusFileItem }: ListView): KeyAction {
  const { key, shiftKey, altKey } = event;
  const files = getSortedFiles();
  const index = indexOfPath(files, item.dataset.path);
  const entry = files[index];
  if (!entry) return undefined;
  if (isSftpContextMenuKey(key, shiftKey)) return () => commands.openContextMenu(entry, false, ...menuPositionOf(item));
  if (key === "Enter") return () => (altKey ? commands.showProperties(entry) : commands.open(entry));
  if (key === " ") {
    return () => {
      selectFileIndex(index, shiftKey, hasCommandKey(event));
      focusFileItem(index);
    };
  }
  const target = getSftpNavigationIndex(key, index, files.length, usePanelStore.getState().viewMode, columnCount);
  if (target === null) return undefined;
  return () => {
    if (!hasCommandKey(event)) selectFileIndex(target, shiftKey, false);
    focusFileItem(target);
  };
}

/** Keys that act on the selection, which need not hold the focused entry. */
function selectionAction(event: KeyboardEvent): KeyAction {
  if (isCommand(event, "a")) return selectAll;
  const paths = getSelection();
  if (paths.length === 0) return undefined;
  if (event.key === "Delete") return () => commands.deletePaths(paths);
  if (isCommand(event, "c")) return () => commands.putOnClipboard(paths, "copy");
  if (isCommand(event, "x")) return () => commands.putOnClipboard(paths, "cut");
  const entry = getSingleSelectedEntry();
  if (!entry) return undefined;
  if (event.key === "F2") return () => usePanelStore.setState({ inlineRename: { path: entry.path, isInTree: false } });
  const isEditKey = latinKey(event).toLowerCase() === "e" && !hasCommandKey(event) && !event.altKey;
  return isEditKey && entry.type === "file" && isSftpTextFile(entry.name) ? () => commands.edit(entry) : undefined;
}

/** Keys that act on the current directory. */
function directoryAction(event: KeyboardEvent): KeyAction {
  if (event.key === "F5") return commands.refresh;
  if (event.key === "Escape") {
    if (usePreviewStore.getState().preview) return closePreview;
    if (useSearchStore.getState().searchResults) return clearSearch;
    // It opens by itself for what was started here, and covers the toolbar.
    return usePopoverStore.getState().isOpen ? () => usePopoverStore.setState({ isOpen: false }) : undefined;
  }
  const sessionId = getActiveSessionId() ?? "";
  if (event.key === "Backspace") {
    return () => {
      // The focus goes to the directory that was left.
      const left = getCurrentPath(sessionId);
      usePanelStore.setState({ activeFilePath: left, wantedPath: left });
      return goUp();
    };
  }
  return isCommand(event, "v") && reactsToPasteKey(sessionId) ? commands.pasteByKey : undefined;
}
