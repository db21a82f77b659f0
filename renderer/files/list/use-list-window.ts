import { type RefObject, useLayoutEffect } from "react";
import { useScroller } from "../../kit/use-scroller.ts";
import { useVirtualList } from "../../kit/virtual-list.ts";
import { onSessionReleased } from "../../state/session-lifecycle.ts";
import type { ViewMode } from "../panel-store.ts";
import { GRID_CELL_HEIGHT_PX, GRID_GAP_PX, getGridColumnCount } from "./file-grid.tsx";

/** Up to this many entries all are drawn. */
const MAX_UNWINDOWED_ENTRIES = 400;
/** Below the last entry, for the menu of the blank area and for starting a marquee. */
const BLANK_SPACE_PX = 48;

const LAYOUTS = {
  list: { rowHeight: 27, headerHeight: 30, overscan: 12 },
  grid: { rowHeight: GRID_CELL_HEIGHT_PX + GRID_GAP_PX, headerHeight: GRID_GAP_PX, overscan: 3 },
};

/**
 * The scroll position of each session's list, restored when the list is shown again after another tab or the editor.
 */
const scrollPositions = new Map<string, { contentKey: string; offset: number }>();
onSessionReleased((sessionId) => scrollPositions.delete(sessionId));

/** Which entries are drawn. Content with another key is shown from its beginning. */
export function useListWindow(
  area: RefObject<HTMLElement | null>,
  {
    sessionId,
    contentKey,
    viewMode,
    count,
  }: { sessionId: string; contentKey: string; viewMode: ViewMode; count: number },
) {
  const { viewport, scrollTo, reveal } = useScroller(area);
  const { rowHeight, headerHeight, overscan } = LAYOUTS[viewMode];
  const columnCount = viewMode === "grid" ? getGridColumnCount(viewport.width) : 1;
  const rowCount = Math.ceil(count / columnCount);
  // A list that has shrunk is drawn before the browser has scrolled back.
  const offset = Math.min(viewport.scrollOffset, Math.max(0, rowCount - 1) * rowHeight);
  const range = useVirtualList(rowCount, rowHeight, viewport.height, offset, overscan);
  const { startIndex: firstRow, endIndex: endRow } =
    count > MAX_UNWINDOWED_ENTRIES ? range : { startIndex: 0, endIndex: rowCount };

  const isMeasured = viewport.height > 0;
  useLayoutEffect(() => {
    const element = area.current;
    if (!element || !isMeasured) return;
    const last = scrollPositions.get(sessionId);
    scrollTo(last?.contentKey === contentKey ? last.offset : 0);
    const remember = () => scrollPositions.set(sessionId, { contentKey, offset: element.scrollTop });
    remember();
    element.addEventListener("scroll", remember, { passive: true });
    return () => element.removeEventListener("scroll", remember);
  }, [area, sessionId, contentKey, isMeasured, scrollTo]);

  return {
    startIndex: firstRow * columnCount,
    endIndex: Math.min(count, endRow * columnCount),
    topSpace: firstRow * rowHeight,
    totalHeight: rowCount * rowHeight + BLANK_SPACE_PX,
    columnCount,
    rowHeight,
    revealIndex(index: number) {
      const top = Math.floor(index / columnCount) * rowHeight;
      reveal(top, top + rowHeight + headerHeight);
    },
  };
}
