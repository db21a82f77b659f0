import { type KeyboardEvent, useCallback, useLayoutEffect, useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useScroller } from "../../kit/use-scroller.ts";
import { useVirtualList } from "../../kit/virtual-list.ts";
import { useCurrentPath } from "../../remote-fs/active-session.ts";
import { selectDir, toggleExpand } from "../../remote-fs/navigation.ts";
import { getParentPath, isInside } from "../../remote-fs/paths.ts";
import { getTree, isDirectory, useTree } from "../../remote-fs/tree-store.ts";
import { listingKey, NONE } from "../../state/remote-files.ts";
import { useSftpStore } from "../../state/sftp-store.ts";
import { useText } from "../../texts/index.ts";
import { commands } from "../commands.ts";
import { getSftpNavigationIndex, isSftpContextMenuKey, menuPositionOf } from "../navigation-keys.ts";
import { usePanelStore } from "../panel-store.ts";
import { focusTabStop, useKeptFocus } from "../use-kept-focus.ts";
import { openTreeMenu, TreeItem } from "./tree-item.tsx";
import { createTreeFlattener } from "./tree-rows.ts";
import "./directory-tree.css";

const ROW_HEIGHT_PX = 22;
const PADDING_PX = 4;
const OVERSCAN_ROWS = 20;

/** A session's directories, listed as they are opened. Only the items near the visible ones are drawn. */
export function DirectoryTree({ sessionId }: { sessionId: string }) {
  const t = useText();
  const scroller = useRef<HTMLDivElement>(null);
  const tree = useTree(sessionId);
  const currentPath = useCurrentPath(sessionId);
  const fileCache = useSftpStore((state) => state.fileCache);
  const renamedPath = usePanelStore(({ inlineRename }) => (inlineRename?.isInTree ? inlineRename.path : undefined));
  const [flatten] = useState(createTreeFlattener);
  const rows = useMemo(
    () => flatten(tree, (path) => fileCache.get(listingKey(sessionId, path)) ?? NONE),
    [flatten, tree, fileCache, sessionId],
  );
  const indexOf = useCallback((path: string) => rows.findIndex(({ entry }) => entry.path === path), [rows]);

  const { viewport, reveal } = useScroller(scroller);
  const offset = Math.min(viewport.scrollOffset, (rows.length - 1) * ROW_HEIGHT_PX);
  const range = useVirtualList(rows.length, ROW_HEIGHT_PX, viewport.height, offset, OVERSCAN_ROWS);
  const revealRow = useCallback(
    (index: number, spareRows: number) => {
      const top = PADDING_PX + index * ROW_HEIGHT_PX;
      reveal(index === 0 ? 0 : top, top + (1 + spareRows) * ROW_HEIGHT_PX);
    },
    [reveal],
  );
  useKeptFocus(scroller);

  const [treeActivePath, setTreeActivePath] = useState(currentPath);
  useLayoutEffect(() => setTreeActivePath(currentPath), [currentPath]);
  // An item that was renamed or deleted hands the tab stop to its parent.
  const activeIndex = useMemo(
    () => Math.max(indexOf(treeActivePath), indexOf(getParentPath(treeActivePath))),
    [indexOf, treeActivePath],
  );
  const isActiveDrawn = activeIndex >= range.startIndex && activeIndex < range.endIndex;
  const tabStopIndex = isActiveDrawn ? activeIndex : Math.ceil(offset / ROW_HEIGHT_PX);

  // The current directory is kept in view while listings arrive and the panel is resized, until the user takes over.
  const isFollowing = useRef(true);
  const stopFollowing = () => {
    isFollowing.current = false;
  };
  const currentIndex = useMemo(() => indexOf(currentPath), [indexOf, currentPath]);
  const followedPath = useRef(currentPath);
  useLayoutEffect(() => {
    isFollowing.current ||= followedPath.current !== currentPath;
    followedPath.current = currentPath;
    if (isFollowing.current && currentIndex >= 0 && viewport.height > 0) revealRow(currentIndex, 0);
  }, [currentPath, currentIndex, viewport.height, revealRow]);

  const toggle = useCallback(
    (path: string) => {
      const isClosing = getTree(sessionId).expandedDirs.has(path);
      if (isClosing) setTreeActivePath((active) => (isInside(active, path) ? path : active));
      void toggleExpand(sessionId, path);
    },
    [sessionId],
  );

  const focusTreeItem = (index: number) => {
    const row = rows[index];
    if (!row) return;
    flushSync(() => {
      setTreeActivePath(row.entry.path);
      // With a row to spare, since a long name among the new rows brings a scroll bar.
      revealRow(index, 1);
    });
    focusTabStop(scroller.current);
  };

  const handleTreeItemKeyDown = (event: KeyboardEvent) => {
    const { key, shiftKey } = event;
    const item = event.target as HTMLElement;
    const index = indexOf(item.dataset.path ?? "");
    const row = rows[index];
    if (!row) return;
    const { entry, depth, isOpen } = row;
    const target = getSftpNavigationIndex(key, index, rows.length, "list");
    if (target !== null) focusTreeItem(target);
    else if (key === "ArrowRight" && isDirectory(entry)) {
      if (!isOpen) toggle(entry.path);
      else if (rows[index + 1]?.depth === depth + 1) focusTreeItem(index + 1);
    } else if (key === "ArrowLeft") {
      if (isOpen) toggle(entry.path);
      else focusTreeItem(indexOf(getParentPath(entry.path)));
    } else if (key === "Enter" || key === " ") {
      if (isDirectory(entry)) void selectDir(entry.path);
      else commands.openFromTree(entry);
    } else if (isSftpContextMenuKey(key, shiftKey)) openTreeMenu(entry, ...menuPositionOf(item));
    else return;
    event.preventDefault();
  };

  return (
    <div
      ref={scroller}
      role="tree"
      className="directory-tree"
      tabIndex={-1}
      aria-label={t("sftp.remoteFileTree")}
      onKeyDown={handleTreeItemKeyDown}
      onKeyDownCapture={stopFollowing}
      onPointerDown={stopFollowing}
      onWheel={stopFollowing}
    >
      <div
        className="directory-tree__items"
        style={{ height: range.totalSize + 2 * PADDING_PX, paddingTop: range.offsetTop + PADDING_PX }}
      >
        {rows.slice(range.startIndex, range.endIndex).map((row, drawnIndex) => (
          <TreeItem
            key={row.entry.path}
            {...row}
            isSelected={row.entry.path === currentPath && isDirectory(row.entry)}
            isActive={row.entry.path === treeActivePath}
            isTabStop={range.startIndex + drawnIndex === tabStopIndex}
            isLoading={tree.treeLoading.has(row.entry.path)}
            isRenamed={row.entry.path === renamedPath}
            onFocus={setTreeActivePath}
            onToggle={toggle}
          />
        ))}
      </div>
    </div>
  );
}
