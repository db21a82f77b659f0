import { useTabDrag } from "./drag-state.ts";
import { type Box, computeDropSlot, placeDropMarker } from "./drop-slot.ts";

export interface Pointer {
  clientX: number;
  clientY: number;
}

/** Measured once per drag, and again when the tabs change. */
let layout: { tabs: Box[]; leading: Box } | undefined;
let markedSlot: number | undefined;
let pendingFrame: number | undefined;
let markedPointer: Pointer | undefined;

/** The slot that the marker shows, unless the pointer has moved since it was drawn. */
export function dropSlot(list: HTMLElement, pointer: Pointer): number {
  return markedSlot === undefined || pendingFrame !== undefined ? slotAt(list, pointer) : markedSlot;
}

function slotAt(list: HTMLElement, { clientX, clientY }: Pointer): number {
  const { left, top } = list.getBoundingClientRect();
  return computeDropSlot(layoutOf(list).tabs, clientX - left, clientY - top + list.scrollTop);
}

export function updateDropIndicator(list: HTMLElement, slot: number): void {
  if (slot === markedSlot) return;
  markedSlot = slot;
  const { tabs, leading } = layoutOf(list);
  useTabDrag.setState({ marker: placeDropMarker(tabs, slot, leading) });
}

/** Moves the marker once per frame, to the latest place of the pointer. */
export function moveMarkerTo(list: HTMLElement, { clientX, clientY }: Pointer): void {
  markedPointer = { clientX, clientY };
  pendingFrame ??= requestAnimationFrame(() => {
    pendingFrame = undefined;
    if (markedPointer) updateDropIndicator(list, slotAt(list, markedPointer));
  });
}

/**
 * Near its edges the browser scrolls the list under a resting pointer, of which it reports only a few times a second.
 */
export function keepMarkerUnderPointer({ currentTarget }: { currentTarget: HTMLElement }): void {
  if (markedPointer) moveMarkerTo(currentTarget, markedPointer);
}

export function hideMarker(): void {
  markedPointer = undefined;
  markedSlot = undefined;
  useTabDrag.setState({ marker: undefined });
}

export function forgetTabLayout(): void {
  layout = undefined;
  markedSlot = undefined;
}

function layoutOf(list: HTMLElement) {
  layout ??= captureTabLayout(list);
  return layout;
}

function captureTabLayout(list: HTMLElement) {
  const origin = list.getBoundingClientRect();
  const [x, y] = [origin.left, origin.top - list.scrollTop];
  const boxOf = (element: Element): Box => {
    const { left, right, top, bottom } = element.getBoundingClientRect();
    return { left: left - x, right: right - x, top: top - y, bottom: bottom - y };
  };
  return {
    tabs: Array.from(list.querySelectorAll("[data-tab-index]"), boxOf),
    leading: boxOf(list.firstElementChild ?? list),
  };
}
