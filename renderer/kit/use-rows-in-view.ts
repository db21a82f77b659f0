import type { RefObject } from "react";
import { useScroller } from "./use-scroller.ts";
import { useVirtualList } from "./virtual-list.ts";

/** Which rows of a striped list to draw, and the padding that takes the place of the others. */
export function useRowsInView(
  scroller: RefObject<HTMLElement | null>,
  rowCount: number,
  rowHeightPx: number,
  overscan?: number,
) {
  const { height, scrollOffset } = useScroller(scroller).viewport;
  // A list that has shrunk is drawn before the browser has scrolled back.
  const offset = Math.min(scrollOffset, Math.max(0, rowCount * rowHeightPx - height));
  const { startIndex, endIndex } = useVirtualList(rowCount, rowHeightPx, height, offset, overscan);
  // From an even row on, the stripes stay with their rows.
  const first = startIndex - (startIndex % 2);
  const padding = { paddingTop: first * rowHeightPx, paddingBottom: (rowCount - endIndex) * rowHeightPx };
  return { first, end: endIndex, padding };
}
