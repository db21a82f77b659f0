import { StatusBar } from "../chrome/status-bar.tsx";
import { useAppStore } from "../state/app-store.ts";
import { selectBottomTab, useShownBottomTab } from "../state/bottom-tab.ts";
import { SIDEBAR_DEFAULT_WIDTH, useWorkbenchStore } from "../state/workbench-store.ts";

/** The status bar with what it shows of the layout. */
export function BottomBar() {
  const sidebarVisible = useAppStore((state) => state.sidebarVisible);
  const sidebarWidth = useWorkbenchStore((state) => state.sidebarWidth);
  const shownBottomTab = useShownBottomTab();
  return (
    <StatusBar
      menuWidth={sidebarVisible ? sidebarWidth : SIDEBAR_DEFAULT_WIDTH}
      shownBottomTab={shownBottomTab}
      onBottomPanelSelect={selectBottomTab}
    />
  );
}
