/*
 * Draws the tree from a flat array of rows, turning only those near the visible part into
 * elements. To that window it adds the row that had the focus last and the one being named, so
 * that scrolling does not remove them. The tree's store and the connection store supply what each
 * row shows, such as being open, selected or a drop target. Rows are found again in the page by
 * their index in the array, and across changes of the array by a key.
 */
import { type CSSProperties, type FocusEvent, useLayoutEffect, useRef, useState } from "react";
import { useStore } from "zustand";
import { topDialogOverlay } from "../../kit/dialog/focus.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { useText } from "../../texts/index.ts";
import { dropLineOf } from "./drop-place.ts";
import { useRowWindow } from "./row-window.ts";
import { TreeRowView } from "./tree-row.tsx";
import type { TreeRow } from "./tree-rows.ts";
import type { NameEdit, Tree } from "./tree-store.ts";

interface TreeListProps {
  tree: Tree;
  rows: readonly TreeRow[];
  /** While it is not empty, every folder shown is open. */
  searchQuery: string;
}

/** Draws the rows that can be seen, and the one that has the focus or the pointer. */
export function TreeList({ tree, rows, searchQuery }: TreeListProps) {
  const t = useText();
  const list = useRef<HTMLDivElement>(null);
  const { first, end } = useRowWindow(list, searchQuery);
  const { heldIndex, onFocus } = useRowFocus(
    list,
    rows,
    useStore(tree, (view) => view.selectedFolderId),
  );
  const expandedFolderIds = useConnectionStore((state) => state.expandedFolderIds);
  // Without a selector, any change in the tree's store draws the list again, including each new
  // drop place during a drag.
  const { selectedId, selectedIds, selectedFolderId, menu, nameEdit, dragged, dropPlace } = useStore(tree);

  const editedIndex = nameEdit && rows.findIndex((row) => isRow(row, nameEdit));
  // The window is computed as if the list had no end, so slice cuts it to the rows there are. With
  // 40 rows, a window from 24 to 60 gives the indexes 24 to 39.
  const drawn = new Set(rows.slice(first, end).map((_, index) => first + index));
  // The set absorbs a row that is already in the window. Added rows come last in it, hence the
  // sorting below, which keeps the page and the Tab key in list order.
  for (const index of [heldIndex, editedIndex]) if (index !== undefined) drawn.add(index);
  // Yields nothing for a place inside a folder; that folder's row is marked as the drop target
  // instead.
  const line = dropPlace && dropLineOf(rows, dropPlace);

  return (
    <div
      ref={list}
      role="tree"
      aria-label={t("connectionTree.treeAria")}
      aria-multiselectable="true"
      className="tree-list"
      style={{ "--rows": rows.length } as CSSProperties}
      onFocus={onFocus}
    >
      {[...drawn]
        .sort((one, other) => one - other)
        .map((index) => {
          const row = rows[index];
          // An index of -1, from a row that was not found, ends here.
          if (!row) return null;
          const id = row.kind === "new-folder" ? "" : row.value.id;
          return (
            <TreeRowView
              key={keyOf(row)}
              tree={tree}
              row={row}
              index={index}
              isOpen={searchQuery !== "" || expandedFolderIds.includes(id)}
              isSelected={row.kind === "folder" ? id === selectedFolderId : selectedIds.has(id)}
              isCurrent={row.kind === "connection" && id === selectedId && !selectedIds.has(id)}
              isHeld={isRow(row, menu?.node) || dragged.some((node) => isRow(row, node))}
              isDropTarget={dropPlace?.position === "into" && isRow(row, dropPlace.target)}
              isRenamed={isRow(row, nameEdit)}
            />
          );
        })}
      {line && (
        <div
          className="tree-list__drop-line"
          style={{ "--place": line.index, "--depth": line.depth } as CSSProperties}
        />
      )}
    </div>
  );
}

/**
 * The field for a new folder has no id, so its kind alone decides. Without a node, no row matches.
 */
const isRow = (row: TreeRow, node: NameEdit | undefined): boolean =>
  row.kind === "new-folder" ? row.kind === node?.kind : row.kind === node?.kind && row.value.id === node.id;

const NEW_FOLDER: TreeRow["kind"] = "new-folder";

/**
 * The kind keeps a folder and a connection with equal ids apart. useRowFocus builds a folder's key
 * by hand, so both have to keep the same form.
 */
const keyOf = (row: TreeRow): string => (row.kind === "new-folder" ? row.kind : `${row.kind} ${row.value.id}`);

/**
 * Remembers the row that had the focus last, so that it is drawn wherever the list is scrolled to. When the row goes,
 * or what was typed in it ends, or a menu or question about it, the focus stays on that row.
 */
function useRowFocus(
  list: { current: HTMLElement | null },
  rows: readonly TreeRow[],
  selectedFolderId: string | undefined,
) {
  // The key finds the row after the list has changed; the index says where to go once the row has
  // gone.
  const [focused, setFocused] = useState<{ key: string; index: number }>();
  const indexOf = (key: string) => rows.findIndex((row) => keyOf(row) === key);
  let found = focused ? indexOf(focused.key) : -1;
  // The folder that was just named stands elsewhere than the field for its name.
  if (focused?.key === NEW_FOLDER && found < 0) found = indexOf(`folder ${selectedFolderId}`);
  // Sets state while rendering, which React allows only if it settles: the comparison of the
  // indexes stops it from repeating.
  if (focused && found >= 0 && found !== focused.index) setFocused({ ...focused, index: found });
  // A row that has gone passes the focus to the one now in its place, or to the last. After index
  // 9 of ten rows is deleted, nine remain and the result is 8.
  const heldIndex = focused && (found < 0 ? Math.min(focused.index, rows.length - 1) : found);

  // Has no dependency list on purpose, as any render may remove the focused element.
  useLayoutEffect(() => {
    // The focus falls back to the body when its element is removed. If it is anywhere else, it is
    // not taken away from there.
    if (heldIndex === undefined || document.activeElement !== document.body) return;
    // While another overlay lies on top, the focus is left alone; a later render brings it back.
    if (!topDialogOverlay()?.contains(list.current)) return;
    // The held row may be far out of view, and focusing it must not scroll the list there.
    list.current?.querySelector<HTMLElement>(`[data-index="${heldIndex}"]`)?.focus({ preventScroll: true });
  });

  return {
    heldIndex,
    onFocus({ target }: FocusEvent) {
      // Outside the rows this is NaN, which finds no row, so the one remembered before stays.
      const index = Number(target.closest<HTMLElement>("[data-index]")?.dataset.index);
      const row = rows[index];
      if (row) setFocused({ key: keyOf(row), index });
    },
  };
}
