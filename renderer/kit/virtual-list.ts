import { useMemo } from "react";

/** Which rows of a long list are drawn, and the room that the others take. */
export interface VirtualRange {
  startIndex: number;
  /** The row after the last one drawn. */
  endIndex: number;
  offsetTop: number;
  totalSize: number;
}

const DEFAULT_OVERSCAN_ROWS = 8;

/**
 * For rows of one height. `overscan` rows are drawn beyond either edge, so that scrolling and the Tab key find them.
 */
export function getVirtualRange(
  itemCount: number,
  itemSize: number,
  viewportSize: number,
  scrollOffset: number,
  overscan = DEFAULT_OVERSCAN_ROWS,
): VirtualRange {
  const totalSize = Math.max(0, itemCount) * Math.max(0, itemSize);
  if (itemCount <= 0 || itemSize <= 0 || viewportSize <= 0) {
    return { startIndex: 0, endIndex: 0, offsetTop: 0, totalSize };
  }
  const firstVisible = Math.floor(scrollOffset / itemSize);
  const startIndex = Math.max(0, firstVisible - overscan);
  const endIndex = Math.min(itemCount, firstVisible + Math.ceil(viewportSize / itemSize) + overscan);
  return { startIndex, endIndex, offsetTop: startIndex * itemSize, totalSize };
}

export function useVirtualList(
  itemCount: number,
  itemSize: number,
  viewportSize: number,
  scrollOffset: number,
  overscan = DEFAULT_OVERSCAN_ROWS,
): VirtualRange {
  return useMemo(
    () => getVirtualRange(itemCount, itemSize, viewportSize, scrollOffset, overscan),
    [itemCount, itemSize, viewportSize, scrollOffset, overscan],
  );
}
