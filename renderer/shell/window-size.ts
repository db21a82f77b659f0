import { getPresetBottomPanelHeight, WINDOW_PRESET_EVENT } from "../chrome/window-presets.ts";
import { resizeBottomPanel, useWorkbenchStore } from "../state/workbench-store.ts";

const SIDEBAR_PRESET_WIDTHS = { s: 232, m: 248, l: 264 };
/** By then the window has the preset's size. */
const PRESET_DELAY_MS = 80;

/**
 * A window that gets lower takes the bottom panel with it; one that grows leaves the panes as they are, unless it takes
 * the size of a preset, which sizes them too.
 */
export function followWindowSize(): () => void {
  const follow = () => resizeBottomPanel(useWorkbenchStore.getState().bottomPanelHeight);
  const followPreset = ({ detail: { preset } }: WindowEventMap[typeof WINDOW_PRESET_EVENT]) => {
    setTimeout(() => {
      const bottomPanelHeight = getPresetBottomPanelHeight(window.innerHeight, preset);
      useWorkbenchStore.setState({ bottomPanelHeight, sidebarWidth: SIDEBAR_PRESET_WIDTHS[preset] });
    }, PRESET_DELAY_MS);
  };
  follow();
  window.addEventListener("resize", follow);
  window.addEventListener(WINDOW_PRESET_EVENT, followPreset);
  return () => {
    window.removeEventListener("resize", follow);
    window.removeEventListener(WINDOW_PRESET_EVENT, followPreset);
  };
}
