/*
 * Feeds the parsers oversized output and checks that they finish quickly and cap their lists. The
 * inputs repeat one pattern so often that a search which starts over at each position would take
 * noticeably long.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { frameText, parseFrames } from "../../tests/support/monitor-samples.ts";
import { assertSoonDone } from "../../tests/support/processor-time.ts";
import { extractGpuBlocks } from "./processes/gpu-blocks.ts";
import { extractProcessBlocks } from "./processes/process-blocks.ts";

/**
 * The repeated markers come to about twice this length: 24 characters, 41,666 times, are nearly a
 * million.
 */
const LONG = 500_000;

for (const [what, parse] of Object.entries({
  "a disk with a name of blanks": () => parseFrames(frameText(0, { disks: `x${" ".repeat(LONG)}x` })),
  "link speeds without a blank": () => parseFrames(frameText(0, { speeds: "x".repeat(LONG) })),
  "nothing but empty GPU lists": () => extractGpuBlocks("---GPU---\n---GPU_END---\n".repeat(LONG / 12)),
  "nothing but ends of process lists": () => extractProcessBlocks("---PROC_END---\n".repeat(LONG / 7)),
})) {
  test(`a server that prints ${what} keeps the core busy for a moment only`, () => assertSoonDone(parse));
}

test("a server names no more disks and interfaces than a window can draw", () => {
  const disks = Array.from({ length: 9000 }, (_, index) => `/dev/${index} 8 4 4 50% /${index}`).join("\n");
  const devices = Array.from({ length: 9000 }, (_, index) => `eth${index}: 1 0 0 0 0 0 0 0 1 0`).join("\n");
  // The interfaces go in front of the route marker because the network section ends there. Behind
  // it, they would be read as routes.
  const [figures] = parseFrames(frameText(0, { disks }).replace("---ROUTE4---", `${devices}\n---ROUTE4---`));
  assert.ok((figures?.disk?.partitions.length ?? 0) <= 1000);
  assert.ok((figures?.network.interfaces.length ?? 0) <= 1000);
});
