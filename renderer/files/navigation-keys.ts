import type { ViewMode } from "./panel-store.ts";

/** Where an arrow key, Home or End leads; moves stop at the ends. Null for any other key. */
export function getSftpNavigationIndex(
  key: string,
  currentIndex: number,
  itemCount: number,
  layout: ViewMode,
  columnCount = 1,
): number | null {
  if (itemCount <= 0) return null;
  const clamp = (index: number) => Math.max(0, Math.min(itemCount - 1, index));
  const rowStep = layout === "grid" ? Math.max(1, columnCount) : 1;
  const steps: Record<string, number> = {
    Home: -itemCount,
    End: itemCount,
    ArrowUp: -rowStep,
    ArrowDown: rowStep,
    ...(layout === "grid" && { ArrowLeft: -1, ArrowRight: 1 }),
  };
  const step = steps[key];
  return step === undefined ? null : clamp(clamp(currentIndex) + step);
}

export const isSftpContextMenuKey = (key: string, shiftKey: boolean): boolean =>
  key === "ContextMenu" || (key === "F10" && shiftKey);

const MENU_OFFSET_PX = 20;

/** Where the menu of an element opens when a key asks for it. */
export function menuPositionOf(element: Element): [x: number, y: number] {
  const { left, top, height } = element.getBoundingClientRect();
  return [left + MENU_OFFSET_PX, top + Math.min(height, MENU_OFFSET_PX)];
}
