import type { Session } from "./browser/connection.ts";
import type { Bounds, Display } from "./types.ts";

/** Returns the displays, the primary one first. Any page can be used for it, even one that has not loaded anything. */
export async function readDisplays(page: Session): Promise<Display[]> {
  const { screenInfos } = await page.send("Emulation.getScreenInfos");
  return screenInfos
    .sort((a, b) => Number(b.isPrimary) - Number(a.isPrimary))
    .map((screen) => ({
      bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
      workArea: {
        x: screen.availLeft,
        y: screen.availTop,
        width: screen.availWidth,
        height: screen.availHeight,
      },
      scale: screen.devicePixelRatio,
    }));
}

/**
 * Returns the work area of the display that shows the largest part of the window, or of the primary one if none does.
 */
export const workAreaOf = (window: Bounds, displays: Display[]): Bounds => displayOf(window, displays).workArea;

function displayOf(window: Bounds, displays: Display[]): Display {
  const visiblePart = ({ bounds }: Display) =>
    sharedLength(window.x, window.width, bounds.x, bounds.width) *
    sharedLength(window.y, window.height, bounds.y, bounds.height);
  return displays.reduce((found, display) => (visiblePart(display) > visiblePart(found) ? display : found));
}

const sharedLength = (start: number, length: number, otherStart: number, otherLength: number): number =>
  Math.max(0, Math.min(start + length, otherStart + otherLength) - Math.max(start, otherStart));

/** Moves a window so that it is completely visible on its display. A window that is too large is made smaller. */
export function fitIntoDisplay(window: Bounds, displays: Display[]): Bounds {
  const area = workAreaOf(window, displays);
  const [x, width] = fit(window.x, window.width, area.x, area.width);
  const [y, height] = fit(window.y, window.height, area.y, area.height);
  return { x, y, width, height };
}

/** The same, on the display that shows the window's upper left corner. */
export const fitIntoDisplayAt = (window: Bounds, displays: Display[]): Bounds =>
  fitIntoDisplay(window, [displayOf({ ...window, width: 1, height: 1 }, displays)]);

function fit(start: number, length: number, areaStart: number, areaLength: number): [start: number, length: number] {
  const fitting = Math.min(length, areaLength);
  return [Math.max(areaStart, Math.min(Math.round(start), areaStart + areaLength - fitting)), fitting];
}
