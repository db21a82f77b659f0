import { create } from "zustand";
import type { MarkerPlace } from "./drop-slot.ts";

interface TabDragState {
  /** The tab of this window that is being dragged. Its position can change meanwhile. */
  draggedTabId?: string;
  /** Released now, that tab would go to a window of its own. */
  isOutside: boolean;
  /** While a tab of another window is over the list: the corner of the first tab, in the window. */
  mergeAnchor?: { left: number; top: number };
  marker?: MarkerPlace;
  /** The tabs for which new windows are being opened. */
  detachingTabIds: ReadonlySet<string>;
}

export const NO_DRAG = { draggedTabId: undefined, isOutside: false, mergeAnchor: undefined, marker: undefined };

export const useTabDrag = create<TabDragState>(() => ({ ...NO_DRAG, detachingTabIds: new Set() }));

/** Hovering over tabs and clicking them do nothing meanwhile. */
export function isDraggingActive(): boolean {
  const { draggedTabId, detachingTabIds } = useTabDrag.getState();
  return draggedTabId !== undefined || detachingTabIds.size > 0;
}
