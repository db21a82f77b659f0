import { resizeBottomPanel, useWorkbenchStore } from "./workbench-store.ts";

/** A window that gets lower takes the bottom panel with it; one that grows leaves the panes as they are. */
export function followWindowSize(): () => void {
  const follow = () => resizeBottomPanel(useWorkbenchStore.getState().bottomPanelHeight);
  window.addEventListener("resize", follow);
  return () => window.removeEventListener("resize", follow);
}
