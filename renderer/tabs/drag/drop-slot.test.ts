import assert from "node:assert/strict";
import { test } from "node:test";
import { computeDropSlot, placeDropMarker } from "./drop-slot.ts";

const box = (left: number, top: number) => ({ left, right: left + 100, top, bottom: top + 30 });
/** Three tabs after the button in the first row, two in the second. */
const TABS = [box(40, 0), box(140, 0), box(240, 0), box(0, 40), box(100, 40)];
const BUTTON = { left: 0, right: 40, top: 0, bottom: 30 };

for (const [place, x, y, slot] of [
  ["before the first tab", 10, 10, 0],
  ["just right of a tab's middle", 191, 10, 2],
  ["past the end of the first row", 500, 10, 3],
  ["as far from both rows", 160, 35, 1],
  ["nearer to the second row", 60, 36, 4],
  ["below and past the last tab", 500, 200, 5],
] as const) {
  test(`a pointer ${place} gives slot ${slot}`, () => assert.equal(computeDropSlot(TABS, x, y), slot));
}

test("the marker is centred on its gap, and between two rows it stands before the later tab", () => {
  const places = [0, 1, 3, 5].map((slot) => placeDropMarker(TABS, slot, BUTTON)).map(({ left, top }) => [left, top]);
  assert.deepEqual(places, [
    [30, 0],
    [130, 0],
    [0, 40],
    [190, 40],
  ]);
  assert.deepEqual(placeDropMarker([], 0, BUTTON), { left: 30, top: 0, height: 30 });
});
