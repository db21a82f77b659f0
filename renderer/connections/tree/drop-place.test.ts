/*
 * Checks at which heights a row changes its meaning, in pixels for folders and as a share of the
 * row for connections.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { getConnectionDropPlacement, getFolderDropZone } from "./drop-place.ts";

// A third of the row limits the edge: at a height of 12, an edge of 8 shrinks to 4, so "into" lies
// between 4 and 12 - 4 = 8.
for (const [rowHeight, edge, before, after] of [
  [28, 8, 8, 20],
  [28, 6, 6, 22],
  [12, 8, 4, 8],
] as const) {
  test(`a folder's row ${rowHeight} high takes things in between ${before} and ${after}`, () => {
    const zone = (offsetY: number) => getFolderDropZone(offsetY, rowHeight, edge);
    assert.deepEqual([zone(before), zone(before + 0.5), zone(after)], ["before", "into", "after"]);
  });
}

for (const [share, hasNext, placement] of [
  [0.49, true, "before"],
  [0.5, true, "after"],
  [0.34, false, "before"],
  [0.5, false, "keep"],
  [0.66, false, "after"],
] as const) {
  test(`${share} of a ${hasNext ? "" : "last "}connection's row means "${placement}"`, () =>
    assert.equal(getConnectionDropPlacement(share, hasNext), placement));
}
