/** In the coordinates of the tab list's content, which do not change when the list scrolls. */
export interface Box {
  left: number;
  right: number;
  top: number;
  bottom: number;
}

export interface MarkerPlace {
  left: number;
  top: number;
  height: number;
}

/** Tabs whose tops differ by less are in one row. */
const ROW_TOLERANCE_PX = 8;
const MARKER_WIDTH_PX = 20;
const MIN_MARKER_HEIGHT_PX = 24;

const isSameRow = (one: Box, other: Box) => Math.abs(one.top - other.top) < ROW_TOLERANCE_PX;
const heightOf = ({ top, bottom }: Box) => bottom - top;

/** The gap nearest to the pointer: slot k is the one before the tab at position k. Between two rows the upper wins. */
export function computeDropSlot(tabs: readonly Box[], x: number, y: number): number {
  const distanceOf = ({ top, bottom }: Box) => Math.max(top - y, y - bottom, 0);
  const [first] = tabs;
  if (!first) return 0;
  const nearest = tabs.reduce((found, tab) => (distanceOf(tab) < distanceOf(found) ? tab : found), first);
  const next = tabs.findIndex((tab) => isSameRow(tab, nearest) && x <= (tab.left + tab.right) / 2);
  return next >= 0 ? next : tabs.findLastIndex((tab) => isSameRow(tab, nearest)) + 1;
}

/** The marker is centred on the gap. In a list without tabs it stands after `leading`, the button before them. */
export function placeDropMarker(tabs: readonly Box[], slot: number, leading: Box): MarkerPlace {
  const [previous = leading, next] = [tabs[slot - 1], tabs[slot]];
  const isBetween = slot > 0 && next && isSameRow(previous, next);
  const gap = isBetween ? (previous.right + next.left) / 2 : (next?.left ?? previous.right);
  const row = next ?? previous;
  return {
    left: Math.max(0, gap - MARKER_WIDTH_PX / 2),
    top: Math.max(0, row.top),
    height: Math.max(MIN_MARKER_HEIGHT_PX, heightOf(row)),
  };
}
