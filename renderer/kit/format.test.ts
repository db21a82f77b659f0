import assert from "node:assert/strict";
import { test } from "node:test";
import { formatComparedSize, formatSize, formatSpeed } from "./format.ts";

const KIB = 1024;
const MIB = KIB * 1024;
const GIB = MIB * 1024;

for (const [value, size, speed] of [
  [0, "0B", "0B"],
  [512.5, "512.5B", "513B"],
  [1023.6, "1023.6B", "1024B"],
  [KIB, "1K", "1K"],
  [2.5 * KIB, "3K", "3K"],
  [MIB - 1, "1024K", "1024K"],
  [1.5 * MIB, "2M", "1.5M"],
  [2.25 * MIB, "2M", "2.3M"],
  [1.5 * GIB, "1.50G", "1.5G"],
  [1024 * GIB, "1.00T", "1.0T"],
  [-5, "-5B", "-5B"],
] as const) {
  test(`${value} bytes are ${size}, and ${speed} a second`, () => {
    assert.equal(formatSize(value), size);
    assert.equal(formatSpeed(value), speed);
  });
}

test("two different sizes never look alike beside each other", () => {
  assert.deepEqual([formatComparedSize(MIB, MIB + 7), formatComparedSize(MIB + 7, MIB)], ["1,048,576B", "1,048,583B"]);
  assert.deepEqual([formatComparedSize(MIB, 2 * MIB), formatComparedSize(MIB, MIB)], ["1M", "1M"]);
});
