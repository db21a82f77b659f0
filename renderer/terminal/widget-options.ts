import type { ITerminalOptions, ITheme } from "@xterm/xterm";
import { DEFAULT_SETTINGS } from "../../bridge/records/default-settings.ts";
import type { AppSettings, ColorScheme } from "../../bridge/records/settings.ts";
import type { AppState } from "../state/app-store.ts";
import { isDarkColor, opaqueColor } from "../state/colors.ts";
import { resolveTerminalScheme, THEME_CURSOR_COLOR } from "../state/terminal-scheme.ts";

type TerminalSettings = AppSettings["terminal"];

/** Used when the system does not have the chosen font. */
export const FALLBACK_FONTS = ["SF Mono", "Menlo", "IBM Plex Mono"];
const SMOOTH_SCROLL_MS = 120;
/** The contrast that text keeps at least, whatever colours a program asks for. */
const MINIMUM_CONTRAST = 4.5;

export const terminalSettings = ({ settings }: AppState): TerminalSettings =>
  settings?.terminal ?? DEFAULT_SETTINGS.terminal;

const getFontStack = ({ fontFamily, fontFamilyCN }: TerminalSettings): string =>
  [fontFamily || "Consolas", ...FALLBACK_FONTS, fontFamilyCN || "Microsoft YaHei"]
    .map((font) => `"${font}"`)
    .concat("monospace")
    .join(", ");

function getCursorStyle({ cursorStyle }: TerminalSettings): "block" | "underline" | "bar" {
  if (cursorStyle === "beam") return "bar";
  return cursorStyle === "underline" ? "underline" : "block";
}

/** What follows the settings while a terminal is open, apart from its colours and its scrollback. */
export function widgetOptions(state: AppState): ITerminalOptions {
  const settings = terminalSettings(state);
  return {
    fontFamily: getFontStack(settings),
    fontSize: (settings.fontSize || 12) * state.zoomLevel,
    fontWeight: settings.fontWeight || "normal",
    lineHeight: Math.max(1, settings.lineHeight || 1.3),
    letterSpacing: settings.letterSpacing || 0,
    cursorStyle: getCursorStyle(settings),
    smoothScrollDuration: settings.smoothRendering === false ? 0 : SMOOTH_SCROLL_MS,
    minimumContrastRatio: MINIMUM_CONTRAST,
  };
}

/** The colours that terminals show now. */
export function effectiveScheme(state: AppState): ColorScheme | null {
  const { backgroundTone, backgroundImage } = terminalSettings(state);
  const { theme, colorScheme, colorSchemes } = state;
  return resolveTerminalScheme(theme, backgroundTone, colorScheme, colorSchemes, Boolean(backgroundImage));
}

/**
 * The scheme as the widget takes it. Over a picture the background is clear, and still what contrast is reckoned by.
 */
export function widgetTheme(scheme: ColorScheme, cursorColor: string, hasPicture: boolean): ITheme {
  const { id, name, selection, background, cursor, ...colors } = scheme;
  return {
    ...colors,
    background: hasPicture ? `${opaqueColor(background)}00` : background,
    selectionBackground: selection,
    cursor: cursorColor === THEME_CURSOR_COLOR ? accentOver(background) : cursorColor || cursor,
  };
}

/** The interface's accent, in the shade that stands out from the terminal's background. */
function accentOver(background: string): string {
  const probe = document.createElement("i");
  probe.dataset.theme = isDarkColor(background) ? "dark" : "light";
  document.head.append(probe);
  const accent = getComputedStyle(probe).getPropertyValue("--accent");
  probe.remove();
  return accent;
}
