import assert from "node:assert/strict";
import { globSync, readFileSync } from "node:fs";
import { test } from "node:test";

const VALUES = readFileSync(new URL("values.css", import.meta.url), "utf8");
const SURFACES = ["housing", "panel", "content", "float"];
const TEXTS = ["ink", "ink-2", "ink-3", "ink-off", "accent", "code-text", "code-name", "code-value"].concat(
  ["green", "orange", "red"].map((signal) => `color-signal-${signal}`),
);
const FILLS = ["accent-fill", "accent-fill-hover", "accent-fill-pressed"].concat([
  "danger-fill",
  "danger-fill-hover",
  "danger-fill-pressed",
]);

for (const theme of ["light", "dark"]) {
  const rules = VALUES.slice(VALUES.indexOf(`[data-theme="${theme}"]`));
  const color = (name: string) => rules.match(new RegExp(`--${name}: (#[0-9a-f]{6});`))?.[1] ?? assert.fail(name);

  test(`every text of the ${theme} theme stands out from what lies under it`, () => {
    const pairs = TEXTS.flatMap((text) => SURFACES.map((surface) => [text, surface] as const)).concat(
      FILLS.map((fill) => ["ink-on-fill", fill] as const),
      // What a selected row may hold.
      ["ink", "ink-2", "accent", "color-signal-green", "color-signal-orange", "color-signal-red"].map(
        (text) => [text, "accent-soft"] as const,
      ),
    );
    const weak = pairs.filter(([text, surface]) => contrast(color(text), color(surface)) < 4.5);
    assert.deepEqual(weak, []);
  });
}

/** Colours anywhere, and figures where a value has a name. */
const OWN_VALUE = /#[0-9a-f]{3,8}\b|\b(rgb|hsl|oklch)a?\(|(font-size|border-radius):[^;{}]*\dpx\b/gi;

test("style sheets name values that exist, and none of their own", () => {
  const sheets = globSync("renderer/**/*.css").map((file) => ({ file, text: readFileSync(file, "utf8") }));
  const scripts = globSync("renderer/**/*.{ts,tsx}").map((file) => readFileSync(file, "utf8"));
  const defined = new Set([
    ...sheets.flatMap(({ text }) => [...text.matchAll(/(--[\w-]+):/g)].map((found) => found[1])),
    // Views set the values that change with what they show.
    ...scripts.flatMap((text) => [...text.matchAll(/"(--[\w-]+)"/g)].map((found) => found[1])),
  ]);
  const faults = sheets.flatMap(({ file, text }) => [
    ...[...text.matchAll(/var\((--[\w-]+)/g)].filter((use) => !defined.has(use[1])).map((use) => `${file}: ${use[1]}`),
    ...(file.endsWith("styles/values.css") ? [] : [...text.matchAll(OWN_VALUE)]).map((own) => `${file}: ${own[0]}`),
  ]);
  assert.deepEqual(faults, []);
});

/** The ratio of two colours' brightness, from 1 to 21. */
function contrast(one: string, other: string): number {
  const [darker = 0, lighter = 0] = [luminance(one), luminance(other)].sort((a, b) => a - b);
  return (lighter + 0.05) / (darker + 0.05);
}

function luminance(color: string): number {
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((start) => {
    const value = Number.parseInt(color.slice(start, start + 2), 16) / 255;
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}
