import assert from "node:assert/strict";
import { test } from "node:test";
import type { AppWindow, Bounds, Desktop } from "../../desktop/types.ts";
import { resizeWindow } from "./window-size.ts";

const box = (x: number, y: number, width: number, height: number): Bounds => ({ x, y, width, height });
/** A panel takes 40 pixels at the top of the first display. */
const DISPLAYS = [
  { bounds: box(0, 0, 1920, 1080), workArea: box(0, 40, 1920, 1040), scale: 1 },
  { bounds: box(1920, 0, 1280, 1024), workArea: box(1920, 0, 1280, 1024), scale: 1 },
];

for (const [title, left, wanted, expected] of [
  ["takes the middle of its display", 100, { width: 1100, height: 720 }, box(410, 200, 1100, 720)],
  ["keeps to the display that shows the most of it", 1700, { width: 5000, height: 600 }, box(1920, 212, 1280, 600)],
  ["gets no smaller than it may be", 100, { width: 800, height: 500 }, box(510, 260, 900, 600)],
] as const) {
  test(`a window that is given a size ${title}`, async () => {
    let bounds = box(left, 100, 1000, 700);
    let state = "maximized";
    const window = {
      minimumSize: { width: 900, height: 600 },
      state: async () => state,
      restore: async () => {
        state = "normal";
      },
      bounds: async () => bounds,
      setBounds: async (changed: Bounds) => {
        bounds = changed;
      },
    } as unknown as AppWindow;
    const size = await resizeWindow({ displays: async () => DISPLAYS } as Desktop, window, wanted);
    assert.deepEqual([bounds, state], [expected, "normal"]);
    assert.deepEqual(size, { width: expected.width, height: expected.height });
  });
}
