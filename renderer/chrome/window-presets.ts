export type WindowPreset = "s" | "m" | "l";

interface PresetSize {
  /** In pixels. */
  readonly width: number;
  readonly height: number;
  /** The bottom panel's part of the window's height. */
  readonly bottomPanelRatio: number;
}

export const WINDOW_PRESETS: Readonly<Record<WindowPreset, PresetSize>> = {
  s: { width: 1100, height: 720, bottomPanelRatio: 0.31 },
  m: { width: 1320, height: 840, bottomPanelRatio: 0.34 },
  l: { width: 1600, height: 960, bottomPanelRatio: 0.37 },
};

/** Notifies the page that its window takes a preset's size; the detail is `{ preset }`. */
export const WINDOW_PRESET_EVENT = "zyravik:window-preset";

declare global {
  interface WindowEventMap {
    [WINDOW_PRESET_EVENT]: CustomEvent<{ preset: WindowPreset }>;
  }
}

/** Some systems count the window's frame as part of its size, others do not. */
const FRAME_TOLERANCE = 48;

/** The preset whose size the window has now, as far as the screen has room for it. */
export function currentWindowPreset(): WindowPreset | null {
  const distanceTo = ({ width, height }: PresetSize) =>
    Math.max(
      Math.abs(innerWidth - Math.min(width, screen.availWidth)),
      Math.abs(innerHeight - Math.min(height, screen.availHeight)),
    );
  const presets = Object.entries(WINDOW_PRESETS) as [WindowPreset, PresetSize][];
  const [nearest] = presets
    .map(([preset, size]) => ({ preset, distance: distanceTo(size) }))
    .sort((a, b) => a.distance - b.distance);
  return nearest && nearest.distance <= FRAME_TOLERANCE ? nearest.preset : null;
}

const LOWEST_BOTTOM_PANEL = 180;
/** Left for the rest of the window when a preset sizes the bottom panel. */
const HEIGHT_ABOVE_BOTTOM_PANEL = 280;

export function applyWindowPreset(preset: WindowPreset): void {
  const { width, height } = WINDOW_PRESETS[preset];
  window.zyravik.system.setWindowSize(width, height);
  window.dispatchEvent(new CustomEvent(WINDOW_PRESET_EVENT, { detail: { preset } }));
}

export function getPresetBottomPanelHeight(viewportHeight: number, preset: WindowPreset): number {
  const desired = Math.round(viewportHeight * WINDOW_PRESETS[preset].bottomPanelRatio);
  const highest = Math.max(LOWEST_BOTTOM_PANEL, viewportHeight - HEIGHT_ABOVE_BOTTOM_PANEL);
  return Math.max(LOWEST_BOTTOM_PANEL, Math.min(desired, highest));
}
