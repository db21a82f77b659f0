import { StatusBar } from "../chrome/status-bar.tsx";
import { useAppStore } from "../state/app-store.ts";
import { selectBottomTab, useShownBottomTab } from "../state/bottom-tab.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { countConnected } from "../state/sessions.ts";
import { type SendMode, SIDEBAR_DEFAULT_WIDTH, useWorkbenchStore } from "../state/workbench-store.ts";

/** The status bar with what it shows of the layout. */
export function BottomBar() {
  const sidebarVisible = useAppStore((state) => state.sidebarVisible);
  const sidebarWidth = useWorkbenchStore((state) => state.sidebarWidth);
  const shownBottomTab = useShownBottomTab();
  const sendMode = useWorkbenchStore((state) => state.sendMode);
  const connectedCount = useConnectionStore(countConnected);
  return (
    <StatusBar
      menuWidth={sidebarVisible ? sidebarWidth : SIDEBAR_DEFAULT_WIDTH}
      shownBottomTab={shownBottomTab}
      sendMode={sendMode}
      quickCommandConnectedCount={connectedCount}
      onBottomPanelSelect={selectBottomTab}
      onSendModeChange={setSendMode}
    />
  );
}

const setSendMode = (sendMode: SendMode) => useWorkbenchStore.setState({ sendMode });
