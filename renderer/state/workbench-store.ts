import { create } from "zustand";

/** Where quick commands go: to the active session, or to every connected one. */
export type SendMode = "current" | "all";

interface WorkbenchState {
  sidebarWidth: number;
  bottomPanelHeight: number;
  sendMode: SendMode;
  debugVisible: boolean;
  /** The settings, their theme and language are in force, or could not be read. */
  settingsReady: boolean;
}

export const SIDEBAR_MIN_WIDTH = 232;
export const SIDEBAR_DEFAULT_WIDTH = 248;
export const SIDEBAR_MAX_WIDTH = 360;
export const BOTTOM_PANEL_MIN_HEIGHT = 180;
const TERMINAL_REGION_MIN_HEIGHT = 280;
/** The title bar and the status bar together. */
const WORKBENCH_VERTICAL_CHROME = 65;

/** How this window's workbench is laid out; it lives and dies with the page. */
export const useWorkbenchStore = create<WorkbenchState>(() => ({
  sidebarWidth: SIDEBAR_DEFAULT_WIDTH,
  bottomPanelHeight: 300,
  sendMode: "current",
  debugVisible: false,
  settingsReady: false,
}));

/** Settles once the settings are in force. */
export function settingsLoaded(): Promise<void> {
  return new Promise((resolve) => {
    const check = () => {
      if (!useWorkbenchStore.getState().settingsReady) return;
      unsubscribe();
      resolve();
    };
    const unsubscribe = useWorkbenchStore.subscribe(check);
    check();
  });
}

const clampSidebarWidth = (width: number): number => Math.max(SIDEBAR_MIN_WIDTH, Math.min(width, SIDEBAR_MAX_WIDTH));

export const getBottomPanelMaxHeight = (viewportHeight: number): number =>
  Math.max(BOTTOM_PANEL_MIN_HEIGHT, viewportHeight - WORKBENCH_VERTICAL_CHROME - TERMINAL_REGION_MIN_HEIGHT);

export const resizeSidebar = (width: number): void =>
  useWorkbenchStore.setState({ sidebarWidth: clampSidebarWidth(width) });

export function resizeBottomPanel(height: number): void {
  const lowered = Math.min(height, getBottomPanelMaxHeight(window.innerHeight));
  useWorkbenchStore.setState({ bottomPanelHeight: Math.max(BOTTOM_PANEL_MIN_HEIGHT, lowered) });
}
