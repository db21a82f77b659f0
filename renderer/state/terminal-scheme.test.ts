import assert from "node:assert/strict";
import { test } from "node:test";
import { defaultSchemes } from "../../bridge/records/color-schemes.ts";
import { DEFAULT_SETTINGS } from "../../bridge/records/default-settings.ts";
import { resolveTerminalScheme, withThemeColorScheme } from "./terminal-scheme.ts";

const schemes = defaultSchemes.map((scheme) => ({ ...scheme }));

for (const [chosen, theme, tone, hasPicture, shown, savedAfterSwitch] of [
  ["default-light", "dark", "auto", false, "default-dark", "default-dark"],
  ["default-dark", "light", "auto", false, "default-light", "default-light"],
  ["default-light", "dark", "light", false, "default-light", "default-light"],
  ["default-light", "light", "auto", true, "default-dark", "default-light"],
  ["dracula", "light", "auto", false, "dracula", "dracula"],
  ["dracula", "dark", "light", true, "dracula", "dracula"],
] as const) {
  const background = `${tone} tone ${hasPicture ? "with" : "without"} a picture`;
  test(`${chosen} in the ${theme} theme, ${background}, shows ${shown} and is saved as ${savedAfterSwitch}`, () => {
    const scheme = schemes.find(({ id }) => id === chosen) ?? null;
    assert.equal(resolveTerminalScheme(theme, tone, scheme, schemes, hasPicture)?.id, shown);
    const terminal = { ...DEFAULT_SETTINGS.terminal, backgroundTone: tone, backgroundImage: hasPicture ? "a.jpg" : "" };
    const settings = { ...DEFAULT_SETTINGS, colorSchemeId: chosen, terminal };
    assert.equal(withThemeColorScheme(settings, theme).colorSchemeId, savedAfterSwitch);
  });
}
