/*
 * Draws a session's directory tree as a virtual list. The cached directories and listings are
 * flattened into rows, the scroll position picks the slice to draw, and blank space stands in for
 * the rest. Two paths matter throughout: the current path, which is the directory shown, and the
 * active path in the panel store, which holds the keyboard's place. Moving the focus sets the
 * active path, scrolls its row into the drawn slice and only then focuses the element.
 */
import { type KeyboardEvent, type RefObject, useCallback, useLayoutEffect, useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useScroller } from "../../kit/use-scroller.ts";
import { useVirtualList } from "../../kit/virtual-list.ts";
import { useCurrentPath } from "../../remote-fs/active-session.ts";
import { toggleExpand } from "../../remote-fs/navigation.ts";
import { getParentPath, isInside } from "../../remote-fs/paths.ts";
import { getTree, isDirectory, useTree } from "../../remote-fs/tree-store.ts";
import { listingKey, NONE } from "../../state/remote-files.ts";
import { useSftpStore } from "../../state/sftp-store.ts";
import { useText } from "../../texts/index.ts";
import { setActiveTreePath, usePanelStore } from "../panel-store.ts";
import { focusTabStop, useKeptFocus } from "../use-kept-focus.ts";
import { TreeItem } from "./tree-item.tsx";
import { handleTreeKeyDown } from "./tree-keys.ts";
import { createTreeFlattener } from "./tree-rows.ts";
import "./directory-tree.css";

/**
 * Scroll positions are worked out from this number without measuring, so the style sheet has to
 * give rows the same height.
 */
const ROW_HEIGHT_PX = 22;
/**
 * Counted once above the rows and once below them in the height of the content.
 */
const PADDING_PX = 4;

/** A session's directories, listed as they are opened. Only the items near the visible ones are drawn. */
export function DirectoryTree({ sessionId }: { sessionId: string }) {
  const t = useText();
  const scroller = useRef<HTMLDivElement>(null);
  const tree = useTree(sessionId);
  const currentPath = useCurrentPath(sessionId);
  const renamedPath = usePanelStore(({ inlineRename }) => (inlineRename?.isInTree ? inlineRename.path : undefined));
  const rows = useRows(sessionId);
  const indexOf = useCallback((path: string) => rows.findIndex(({ entry }) => entry.path === path), [rows]);
  const { range, firstVisibleIndex, clientHeight, revealRow } = useRowWindow(scroller, rows.length);
  useKeptFocus(scroller);

  const activePath = usePanelStore((state) => state.activeTreePath);
  // Opening a directory by whatever means moves the keyboard's place to it.
  useLayoutEffect(() => setActiveTreePath(currentPath), [currentPath]);
  // An item that was deleted hands the tab stop to its parent.
  const activeIndex = useMemo(
    () => Math.max(indexOf(activePath), indexOf(getParentPath(activePath))),
    [indexOf, activePath],
  );
  // The larger of the two indexes is the item itself while it exists, since a parent is listed
  // before its children. With neither listed it is -1, which fails this test, and the first
  // visible row becomes the tab stop. The tree thus stays reachable by Tab after the active row is
  // scrolled away.
  const isActiveDrawn = activeIndex >= range.startIndex && activeIndex < range.endIndex;
  const tabStopIndex = isActiveDrawn ? activeIndex : firstVisibleIndex;

  const currentIndex = useMemo(() => indexOf(currentPath), [indexOf, currentPath]);
  // The capture handler ends the following before a key is acted on. If that key opens another
  // directory, the changed path starts it again.
  const stopFollowing = useCurrentRowInView(currentPath, currentIndex, clientHeight, revealRow);

  const toggle = useCallback(
    (path: string) => {
      // The state is read at the time of the call rather than captured, so that toggle keeps its
      // identity and the memoized items are not drawn again for it.
      const isClosing = getTree(sessionId).expandedDirs.has(path);
      // Closing a directory removes the rows beneath it, so an active item among them hands its
      // place to the directory first.
      if (isClosing && isInside(usePanelStore.getState().activeTreePath, path)) setActiveTreePath(path);
      void toggleExpand(sessionId, path);
    },
    [sessionId],
  );
  const focusRow = (index: number) => {
    // An index outside the rows, such as the -1 of a failed lookup, moves nothing.
    const row = rows[index];
    if (!row) return;
    // The row may not be drawn yet. Without a synchronous render, focusTabStop would find the old
    // tab stop or none.
    flushSync(() => {
      setActiveTreePath(row.entry.path);
      // With a row to spare, since a long name among the new rows brings a scroll bar.
      revealRow(index, 1);
    });
    focusTabStop(scroller.current);
  };

  return (
    <div
      ref={scroller}
      role="tree"
      className="directory-tree"
      tabIndex={-1}
      aria-label={t("sftp.remoteFileTree")}
      onKeyDown={(event: KeyboardEvent) => handleTreeKeyDown(event, { rows, indexOf, focusRow, toggle })}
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
            isActive={row.entry.path === activePath}
            isTabStop={range.startIndex + drawnIndex === tabStopIndex}
            isLoading={tree.treeLoading.has(row.entry.path)}
            isRenamed={row.entry.path === renamedPath}
            onFocus={setActiveTreePath}
            onToggle={toggle}
          />
        ))}
      </div>
    </div>
  );
}

/** The items of the tree from top to bottom. */
function useRows(sessionId: string) {
  const tree = useTree(sessionId);
  const fileCache = useSftpStore((state) => state.fileCache);
  // Kept for the life of the component, because the flattener remembers its sorters between calls.
  const [flatten] = useState(createTreeFlattener);
  return useMemo(
    () => flatten(tree, (path) => fileCache.get(listingKey(sessionId, path)) ?? NONE),
    [flatten, tree, fileCache, sessionId],
  );
}

/** Which rows are drawn, and how to scroll one into view. */
function useRowWindow(scroller: RefObject<HTMLElement | null>, rowCount: number) {
  const { viewport, reveal } = useScroller(scroller);
  // Closing a large directory can leave the old scroll offset beyond the end. With 10 rows the
  // offset is held to 198, so at least the last row falls in the range.
  const offset = Math.min(viewport.scrollOffset, (rowCount - 1) * ROW_HEIGHT_PX);
  const range = useVirtualList(rowCount, ROW_HEIGHT_PX, viewport.height, offset);
  const revealRow = useCallback(
    (index: number, spareRows = 0) => {
      const top = PADDING_PX + index * ROW_HEIGHT_PX;
      // Row 3 spans 70 to 92, and one spare row extends that to 114. Row 0 is revealed from 0 so
      // that the padding above it shows as well.
      reveal(index === 0 ? 0 : top, top + (1 + spareRows) * ROW_HEIGHT_PX);
    },
    [reveal],
  );
  // Rounding up passes over a row that is partly scrolled off: an offset of 30 gives 2, as row 1
  // spans 26 to 48.
  const firstVisibleIndex = Math.ceil(offset / ROW_HEIGHT_PX);
  return { range, firstVisibleIndex, clientHeight: viewport.clientHeight, revealRow };
}

/**
 * Keeps the current directory in view while listings arrive and the panel is resized. The function returned ends that
 * until another directory is opened; it is called when the user moves about in the tree himself.
 */
function useCurrentRowInView(path: string, index: number, height: number, revealRow: (index: number) => void) {
  const isFollowing = useRef(true);
  const followedPath = useRef(path);
  useLayoutEffect(() => {
    // A changed path switches the following on again. With the same path it stays as it was, so a
    // late listing does not pull back a user who has scrolled away.
    isFollowing.current ||= followedPath.current !== path;
    followedPath.current = path;
    // The index is -1 until the listings above the directory have arrived. The effect runs again
    // once the index or the height changes.
    if (isFollowing.current && index >= 0 && height > 0) revealRow(index);
  }, [path, index, height, revealRow]);
  return () => {
    isFollowing.current = false;
  };
}
