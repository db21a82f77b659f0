import assert from "node:assert/strict";
import { test } from "node:test";
import { Segments } from "./segments.ts";

const MB = 1024 * 1024;

/** Moves everything and returns the segments that this completes, in their order. */
function complete(segments: Segments): { start: number; size: number }[] {
  const done: { start: number; size: number }[] = [];
  for (let block = segments.next(300_000); block; block = segments.next(300_000)) {
    const segment = segments.arrived(block);
    if (segment) done.push({ start: segment.start, size: segment.size });
  }
  return done;
}

for (const [size, asked] of [
  [1, undefined],
  [10, 6],
  [17, 7],
  [100 * MB + 1, undefined],
  [3000 * MB, undefined],
  [5 * MB, 64],
] as const) {
  test(`${size} bytes in ${asked ?? "as many as fit"} segments are covered once, and found again by their number`, () => {
    const first = new Segments(size, asked ? { segmentCount: asked } : {});
    const all = complete(first);
    assert.equal(all.length, first.count);
    assert.ok(first.count <= 64);
    let end = 0;
    for (const segment of all) {
      assert.equal(segment.start, end);
      end += segment.size;
    }
    assert.equal(end, size);

    const completedSegments = all.filter((_, index) => index % 2 === 0);
    const again = new Segments(size, { segmentCount: first.count, startOffset: 5, completedSegments });
    assert.equal(
      again.present,
      completedSegments.reduce((sum, segment) => sum + segment.size, 0),
    );
    assert.deepEqual(
      [...completedSegments, ...complete(again)].toSorted((a, b) => a.start - b.start),
      all,
    );
  });
}

test("without an earlier division the caller's offset counts", () => {
  const segments = new Segments(40 * MB, { startOffset: 20 * MB });
  assert.equal(segments.present, 20 * MB);
  assert.equal(segments.next(MB)?.start, 20 * MB);
});
