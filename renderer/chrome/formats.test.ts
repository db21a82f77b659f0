/*
 * Checks texts and sizes computed from plain values: clocks, the bottom panel's height, changelog
 * bullets and times of day. The tables make one test per row, so a failure names its values.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { formatDateTime, formatTime } from "../kit/format.ts";
import { formatChangelogBullets } from "../updates/changelog.ts";
import { formatDuration } from "./duration.ts";
import { getPresetBottomPanelHeight } from "./window-presets.ts";

for (const [ms, text] of [
  [999, "0:00"],
  [59_999, "0:59"],
  [61_000, "1:01"],
  [3_599_999, "59:59"],
  [3_600_000, "1:00:00"],
  [3_723_000, "1:02:03"],
  [360_000_000, "100:00:00"],
] as const) {
  test(`a clock shows ${ms} ms as ${text}`, () => assert.equal(formatDuration(ms), text));
}

// The last two rows put a preset into a low window, where the panel gets far less than in the rows
// above: 185 instead of 355 px for `l`.
for (const [preset, windowHeight, panelHeight] of [
  ["s", 720, 223],
  ["m", 840, 286],
  ["l", 960, 355],
  ["l", 500, 185],
  ["m", 400, 180],
] as const) {
  test(`preset ${preset} gives the bottom panel ${panelHeight} px of ${windowHeight}`, () => {
    assert.equal(getPresetBottomPanelHeight(windowHeight, preset), panelHeight);
  });
}

// Covers mixed markers and line ends; the blank line and the lone dash vanish.
test("the lines of a changelog all get the same bullet", () => {
  assert.equal(
    formatChangelogBullets("  - Faster start\r\n* Fewer clicks\n• Dark icons\n\n—"),
    "• Faster start\n• Fewer clicks\n• Dark icons",
  );
  assert.equal(formatChangelogBullets(null), "");
});

test("times are those of the time zone that the computer is in now", (t) => {
  const { TZ } = process.env;
  // An unset variable has to be deleted, since assigning undefined would store the text
  // "undefined".
  t.after(() => (TZ === undefined ? delete process.env.TZ : Object.assign(process.env, { TZ })));
  for (const [zone, time] of [
    ["UTC", "12:00:00"],
    ["Asia/Tokyo", "21:00:00"],
    ["America/New_York", "07:00:00"],
  ] as const) {
    // Changed between calls in one process, so a formatter kept from the previous zone would fail
    // here.
    process.env.TZ = zone;
    assert.equal(formatTime(1_767_268_800_000), time);
    assert.ok(formatDateTime(1_767_268_800_000).endsWith(` ${time}`));
  }
});
