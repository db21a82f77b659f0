import { getPresetBottomPanelHeight, WINDOW_PRESET_EVENT, type WindowPreset } from "../chrome/window-presets.ts";
import { resizeBottomPanel, useWorkbenchStore } from "../state/workbench-store.ts";

const SIDEBAR_PRESET_WIDTHS = { s: 232, m: 248, l: 264 };
/** By then the window has the preset's size, as a rule. */
const PRESET_DELAY_MS = 80;
/** Leaving the maximised state takes longer, and the window has its earlier size for a moment. */
const PRESET_SETTLE_MS = 2000;

/**
 * A window that gets lower takes the bottom panel with it; one that grows leaves the panes as they are, unless it takes
 * the size of a preset, which sizes them too.
 */
export function followWindowSize(): () => void {
  let settling: { preset: WindowPreset; until: number } | undefined;
  const sizePanes = (preset: WindowPreset) => {
    const bottomPanelHeight = getPresetBottomPanelHeight(window.innerHeight, preset);
    useWorkbenchStore.setState({ bottomPanelHeight, sidebarWidth: SIDEBAR_PRESET_WIDTHS[preset] });
  };
  const follow = () => {
    if (settling && performance.now() < settling.until) sizePanes(settling.preset);
    else resizeBottomPanel(useWorkbenchStore.getState().bottomPanelHeight);
  };
  const followPreset = ({ detail: { preset } }: WindowEventMap[typeof WINDOW_PRESET_EVENT]) => {
    settling = { preset, until: performance.now() + PRESET_SETTLE_MS };
    setTimeout(sizePanes, PRESET_DELAY_MS, preset);
  };
  follow();
  window.addEventListener("resize", follow);
  window.addEventListener(WINDOW_PRESET_EVENT, followPreset);
  return () => {
    window.removeEventListener("resize", follow);
    window.removeEventListener(WINDOW_PRESET_EVENT, followPreset);
  };
}
