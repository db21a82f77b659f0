/*
 * Checks the functions that edit the terminal's background picture, tone and color scheme, by
 * comparing the few fields they change. Each case builds a settings record over the defaults,
 * passes it through one function and compares the result with a literal. The same two fixtures can
 * serve several cases because the functions return new records and leave their input alone.
 */
import assert from "node:assert/strict";
import { readdirSync } from "node:fs";
import { test } from "node:test";
import { DEFAULT_SETTINGS } from "../../../bridge/records/default-settings.ts";
import type { AppSettings } from "../../../bridge/records/settings.ts";
import {
  addCustomBackground,
  BG_PRESETS,
  choosePreset,
  chooseTone,
  isCustomBackgroundAtLimit,
  removeCustomBackground,
  resetBackground,
  withStoredBackgrounds,
} from "./backgrounds.ts";

/**
 * Merges one level into `terminal`, so a case names only the fields it is about and the rest, such
 * as the preset picture, come from the defaults.
 */
const settings = (terminal: Partial<AppSettings["terminal"]>, colorSchemeId = "default-light"): AppSettings => ({
  ...DEFAULT_SETTINGS,
  colorSchemeId,
  terminal: { ...DEFAULT_SETTINGS.terminal, ...terminal },
});

test("the presets are the pictures that come with the program", () => {
  // The folder is read relative to the working directory, so the tests have to start where
  // `resources/bg` can be found. Both sides are sorted because only the set of names matters.
  assert.deepEqual(BG_PRESETS.map(({ file }) => file).sort(), readdirSync("resources/bg").sort());
});

test("the user's pictures are listed once each, whatever older versions stored", () => {
  const pictures = ({ terminal }: AppSettings) => [
    terminal.backgroundImage,
    terminal.customBackgroundImage,
    terminal.customBackgroundImages,
  ];
  // "/b.png" is both active and listed, and "C:\\A.png" is the same picture as "c:/a.PNG" once
  // slashes and case are evened out.
  const two = settings({ backgroundImage: "/b.png", customBackgroundImages: ["C:\\A.png", "/b.png"] });
  for (const [result, expected] of [
    [
      withStoredBackgrounds(settings({ customBackgroundImage: "/old.png" })),
      ["bg-3d-prism.jpg", "/old.png", ["/old.png"]],
    ],
    [addCustomBackground(two, "c:/a.PNG"), ["c:/a.PNG", "c:/a.PNG", ["C:\\A.png", "/b.png"]]],
    [removeCustomBackground(two, "c:/a.png"), ["/b.png", "/b.png", ["/b.png"]]],
    [removeCustomBackground(two, "/b.png"), ["", "C:\\A.png", ["C:\\A.png"]]],
    [resetBackground(two, "restore-defaults"), ["", "", []]],
  ] as const) {
    assert.deepEqual(pictures(result), expected);
  }
  const many = (length: number) =>
    settings({ customBackgroundImages: Array.from({ length }, (_, index) => `/${index}.png`) });
  assert.deepEqual(
    [31, 32].map((count) => isCustomBackgroundAtLimit(many(count).terminal)),
    [false, true],
  );
  assert.equal(withStoredBackgrounds(many(64)).terminal.customBackgroundImages?.length, 64);
});

test("a default scheme follows picture and tone; a chosen one stays until the defaults are restored", () => {
  // The first record uses a default scheme, the second one the user picked.
  const [dark, chosen] = [settings({ backgroundTone: "dark" }, "default-dark"), settings({}, "dracula")];
  for (const [{ colorSchemeId, terminal }, expected] of [
    [choosePreset(DEFAULT_SETTINGS, "bg-titanium-vault.jpg"), "default-dark dark"],
    [choosePreset(chosen, "bg-titanium-vault.jpg"), "dracula auto"],
    [resetBackground(dark, "clear"), "default-light auto"],
    [resetBackground(chosen, "clear"), "dracula auto"],
    [resetBackground(chosen, "restore-defaults"), "default-light auto"],
    [chooseTone(dark, "light"), "default-light light"],
  ] as const) {
    assert.equal(`${colorSchemeId} ${terminal.backgroundTone}`, expected);
  }
});
