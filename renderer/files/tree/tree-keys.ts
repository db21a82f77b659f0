/*
 * Translates key presses in the directory tree into moves of the focus, toggling, opening and the
 * context menu. The pressed row is found through the data-path of the event's target, and the work
 * is passed to the callbacks of the tree or to the shared commands.
 */
import type { KeyboardEvent } from "react";
import { selectDir } from "../../remote-fs/navigation.ts";
import { getParentPath } from "../../remote-fs/paths.ts";
import { isDirectory } from "../../remote-fs/tree-store.ts";
import { commands } from "../commands.ts";
import { getSftpNavigationIndex, isSftpContextMenuKey, menuPositionOf } from "../navigation-keys.ts";
import { openTreeMenu } from "./tree-item.tsx";
import type { TreeRow } from "./tree-rows.ts";

interface TreeView {
  rows: readonly TreeRow[];
  indexOf(path: string): number;
  focusRow(index: number): void;
  /** Opens or closes a directory. */
  toggle(path: string): void;
}

/** The keys of the directory tree. Other keys are left to the browser. */
export function handleTreeKeyDown(event: KeyboardEvent, { rows, indexOf, focusRow, toggle }: TreeView): void {
  const { key, shiftKey } = event;
  const item = event.target as HTMLElement;
  const index = indexOf(item.dataset.path ?? "");
  const row = rows[index];
  // A key pressed on the container itself belongs to no row and is left alone.
  if (!row) return;
  const { entry, depth, isOpen } = row;
  const target = getSftpNavigationIndex(key, index, rows.length, "list");
  if (target !== null) focusRow(target);
  else if (key === "ArrowRight" && isDirectory(entry)) {
    // An open directory without children has no deeper row after it, so the focus stays.
    if (!isOpen) toggle(entry.path);
    else if (rows[index + 1]?.depth === depth + 1) focusRow(index + 1);
  } else if (key === "ArrowLeft") {
    // Files are never open, so from them, as from a closed directory, the focus goes to the
    // parent.
    if (isOpen) toggle(entry.path);
    else focusRow(indexOf(getParentPath(entry.path)));
  } else if (key === "Enter" || key === " ") {
    if (isDirectory(entry)) void selectDir(entry.path);
    else commands.openFromTree(entry);
  } else if (isSftpContextMenuKey(key, shiftKey)) openTreeMenu(entry, ...menuPositionOf(item));
  else return;
  event.preventDefault();
}
