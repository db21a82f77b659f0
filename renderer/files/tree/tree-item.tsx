/*
 * Draws one row of the directory tree and turns mouse actions on it into navigation, opening,
 * closing or a menu. A click on a directory's arrow toggles it, while a click elsewhere on the row
 * goes to that directory. The row keeps no state: selection, focus and renaming come in as props,
 * and focus and toggling are reported back through callbacks.
 */
import { ChevronRight } from "lucide-react";
import { type CSSProperties, type MouseEvent, memo } from "react";
import type { RemoteFileEntry } from "../../../bridge/records/transfers.ts";
import { joinClasses } from "../../kit/join-classes.ts";
import { LoadingSpinner } from "../../kit/progress.tsx";
import { SystemFileIcon } from "../../remote-fs/file-icon.tsx";
import { selectDir } from "../../remote-fs/navigation.ts";
import { isDirectory } from "../../remote-fs/tree-store.ts";
import { commands } from "../commands.ts";
import { isInTextField, RenameField } from "../rename-field.tsx";
import type { TreeRow } from "./tree-rows.ts";

/**
 * At most one row should have isTabStop, since the Tab key and the code that restores the focus
 * look for a single one.
 */
interface TreeItemProps extends TreeRow {
  isSelected: boolean;
  isActive: boolean;
  isTabStop: boolean;
  isLoading: boolean;
  isRenamed: boolean;
  onFocus(path: string): void;
  onToggle(path: string): void;
}

/** The root has no menu: nothing in it could be done to the root. */
export function openTreeMenu(entry: RemoteFileEntry, x: number, y: number): void {
  if (entry.path !== "/") commands.openContextMenu(entry, true, x, y);
}

/**
 * The row arrives as separate props, so a freshly built list of rows does not redraw an item whose
 * entry, depth and state are the same. This also needs onFocus and onToggle to keep their
 * identity.
 */
export const TreeItem = memo(function TreeItem(props: TreeItemProps) {
  const { entry, depth, isOpen, isSelected, isActive, isTabStop, isLoading, isRenamed, onFocus, onToggle } = props;
  const isFolder = isDirectory(entry);
  // For a file this is false even over the arrow's column, which is blank there.
  const isOnArrow = (event: MouseEvent) => isFolder && (event.target as Element).closest(".directory-tree__arrow");

  const click = (event: MouseEvent) => {
    if (isOnArrow(event)) onToggle(entry.path);
    else if (isFolder && !isInTextField(event)) void selectDir(entry.path);
  };
  const doubleClick = (event: MouseEvent) => {
    // The two clicks before a double click have already toggled the arrow twice, and a third
    // toggle would undo that.
    if (isOnArrow(event) || isInTextField(event)) return;
    if (isFolder) onToggle(entry.path);
    else commands.openFromTree(entry);
  };
  const openMenu = (event: MouseEvent<HTMLElement>) => {
    // A text field keeps the browser's own menu, with its editing commands.
    if (isInTextField(event)) return;
    event.preventDefault();
    // Focusing the row makes it the active item before its menu opens. The row is under the
    // pointer already, so nothing needs to scroll.
    event.currentTarget.focus({ preventScroll: true });
    openTreeMenu(entry, event.clientX, event.clientY);
  };

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the tree takes the keys of all its items
    <div
      role="treeitem"
      className={joinClasses("directory-tree__item", (isSelected || isActive) && "is-selected")}
      style={{ "--tree-depth": depth } as CSSProperties}
      data-path={entry.path}
      tabIndex={isTabStop ? 0 : -1}
      aria-level={depth + 1}
      aria-expanded={isFolder ? isOpen : undefined}
      aria-selected={isSelected}
      onFocus={() => onFocus(entry.path)}
      onClick={click}
      onDoubleClick={doubleClick}
      onContextMenu={openMenu}
    >
      <span className="directory-tree__arrow">{isFolder && <ChevronRight aria-hidden="true" />}</span>
      {isLoading ? <LoadingSpinner size={14} /> : <SystemFileIcon name={entry.name} isDirectory={isFolder} />}
      {isRenamed ? (
        <RenameField entry={entry} />
      ) : (
        <span data-tooltip={isFolder ? undefined : entry.name}>{entry.name || entry.path}</span>
      )}
    </div>
  );
});
