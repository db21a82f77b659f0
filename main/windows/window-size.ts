import type { AppWindow, Bounds, Desktop } from "../../desktop/types.ts";

type Size = Pick<Bounds, "width" | "height">;
export type Position = Pick<Bounds, "x" | "y">;

/** Gives a window a new size in the middle of its display, as far as that has room; answers with the size it took. */
export async function resizeWindow({ displays }: Desktop, window: AppWindow, wanted: Size): Promise<Size> {
  if ((await window.state()) !== "normal") await window.restore();
  const area = workAreaOf(await window.bounds(), await displays());
  const { minimumSize } = window;
  const width = Math.min(Math.max(wanted.width, minimumSize.width), area.width);
  const height = Math.min(Math.max(wanted.height, minimumSize.height), area.height);
  const x = area.x + Math.round((area.width - width) / 2);
  const y = area.y + Math.round((area.height - height) / 2);
  await window.setBounds({ x, y, width, height });
  return { width, height };
}

/** The nearest place at which the whole window is in the area; the area's corner for a window that is larger. */
export function clampWindowPosition(position: Position, width: number, height: number, area: Bounds): Position {
  return {
    x: Math.max(area.x, Math.min(Math.round(position.x), area.x + area.width - width)),
    y: Math.max(area.y, Math.min(Math.round(position.y), area.y + area.height - height)),
  };
}

/** What is free on the display that shows the most of the window; the primary one when none does. */
export function workAreaOf(window: Bounds, displays: Awaited<ReturnType<Desktop["displays"]>>): Bounds {
  const visiblePart = ({ bounds }: (typeof displays)[number]) =>
    sharedLength(window.x, window.width, bounds.x, bounds.width) *
    sharedLength(window.y, window.height, bounds.y, bounds.height);
  const best = displays.reduce((found, display) => (visiblePart(display) > visiblePart(found) ? display : found));
  return best.workArea;
}

const sharedLength = (start: number, length: number, otherStart: number, otherLength: number): number =>
  Math.max(0, Math.min(start + length, otherStart + otherLength) - Math.max(start, otherStart));
