import type { AppSettings, ColorScheme } from "../../bridge/records/settings.ts";
import type { Theme } from "./appearance.ts";

type Tone = NonNullable<AppSettings["terminal"]["backgroundTone"]>;

const BUILTIN_COLOR_SCHEME_IDS: readonly string[] = [
  "default-dark",
  "default-light",
  "dracula",
  "monokai",
  "nord",
  "tokyo-night",
  "one-dark",
  "github-dark",
];

/** These two follow the theme; every other scheme is a choice that stays. */
const DEFAULT_SCHEME_IDS: readonly string[] = ["default-light", "default-dark"];

/** The stored cursor colour that stands for the accent of the interface. */
export const THEME_CURSOR_COLOR = "var(--color-primary)";

export const isBuiltinScheme = (id: string | undefined): boolean => !!id && BUILTIN_COLOR_SCHEME_IDS.includes(id);

export const isDefaultScheme = (id: string | undefined): boolean => !!id && DEFAULT_SCHEME_IDS.includes(id);

export function defaultSchemeIdFor(theme: Theme, tone: Tone = "auto"): string {
  return (tone === "auto" ? theme : tone) === "light" ? "default-light" : "default-dark";
}

/** The scheme that terminals show: a chosen one as it is, a default one as picture, tone and theme want it. */
export function resolveTerminalScheme(
  theme: Theme,
  tone: Tone | undefined,
  colorScheme: ColorScheme | null,
  colorSchemes: readonly ColorScheme[],
  hasBackgroundImage = false,
): ColorScheme | null {
  if (colorScheme && !isDefaultScheme(colorScheme.id)) return colorScheme;
  // Every built-in picture is dark.
  const id = hasBackgroundImage ? "default-dark" : defaultSchemeIdFor(theme, tone);
  return colorSchemes.find((scheme) => scheme.id === id) ?? colorScheme;
}

/** The settings to save with a new theme: a stored default scheme follows it where nothing else decides. */
export function withThemeColorScheme(settings: AppSettings, theme: Theme): AppSettings {
  const { backgroundTone = "auto", backgroundImage } = settings.terminal;
  if (!isDefaultScheme(settings.colorSchemeId) || backgroundTone !== "auto" || backgroundImage) return settings;
  return { ...settings, colorSchemeId: defaultSchemeIdFor(theme) };
}
