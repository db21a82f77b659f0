import type { StateCreator } from "zustand";
import type { AppSettings, ColorScheme } from "../../bridge/records/settings.ts";
import type { AppState } from "./app-store.ts";

export type Theme = AppSettings["theme"];

const MIN_ZOOM = 0.3;
const MAX_ZOOM = 3;
const ZOOM_STEP = 0.1;

export interface AppearanceSlice {
  theme: Theme;
  /** The scheme the user chose for the terminal. */
  colorScheme: ColorScheme | null;
  colorSchemes: ColorScheme[];
  /** The settings as last loaded or saved; none until the core has sent them. */
  settings: AppSettings | null;
  /** The settings dialog shows its draft as `settings`, and may take it back. */
  isPreviewingSettings: boolean;
  /** The terminal's font size in parts of its configured size. */
  zoomLevel: number;
  fullscreen: boolean;
  setTheme(theme: Theme): void;
  setColorScheme(scheme: ColorScheme | null): void;
  setColorSchemes(schemes: ColorScheme[]): void;
  /** Shows the settings; saving them is the caller's business. */
  setSettings(settings: AppSettings): void;
  zoomIn(): void;
  zoomOut(): void;
  zoomReset(): void;
  setFullscreen(fullscreen: boolean): void;
}

export const appearanceSlice: StateCreator<AppState, [], [], AppearanceSlice> = (set, get) => ({
  theme: resolveStartupTheme(location.search, document.documentElement.dataset.theme),
  colorScheme: null,
  colorSchemes: [],
  settings: null,
  isPreviewingSettings: false,
  zoomLevel: 1,
  fullscreen: false,
  setTheme: (theme) => {
    applyDocumentTheme(theme);
    set({ theme });
  },
  setColorScheme: (colorScheme) => set({ colorScheme }),
  setColorSchemes: (colorSchemes) => set({ colorSchemes }),
  setSettings: (settings) => {
    applyEffectsPreference(resolveEffectsEnabled(settings.appearance));
    if (settings.theme !== get().theme) applyDocumentTheme(settings.theme);
    set({ settings, theme: settings.theme });
  },
  zoomIn: () => set(({ zoomLevel }) => ({ zoomLevel: Math.min(zoomLevel + ZOOM_STEP, MAX_ZOOM) })),
  zoomOut: () => set(({ zoomLevel }) => ({ zoomLevel: Math.max(zoomLevel - ZOOM_STEP, MIN_ZOOM) })),
  zoomReset: () => set({ zoomLevel: 1 }),
  setFullscreen: (fullscreen) => set({ fullscreen }),
});

/** The theme named in the page's address, else the one the document was delivered with. */
export function resolveStartupTheme(query: string, fallback = "light"): Theme {
  const named = new URLSearchParams(query).get("theme");
  return (named === "light" || named === "dark" ? named : fallback) === "light" ? "light" : "dark";
}

/** Switches the document's theme at once: while "theme-switching" is set, no transition runs. */
function applyDocumentTheme(theme: Theme): void {
  const root = document.documentElement;
  root.classList.add("theme-switching");
  root.dataset.theme = theme;
  requestAnimationFrame(() => requestAnimationFrame(() => root.classList.remove("theme-switching")));
}

export const resolveEffectsEnabled = (appearance: AppSettings["appearance"]): boolean =>
  appearance?.effectsEnabled !== false;

function applyEffectsPreference(isEnabled: boolean): void {
  document.documentElement.dataset.effects = isEnabled ? "on" : "off";
}
