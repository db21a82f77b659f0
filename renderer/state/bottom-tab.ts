import { useAppStore } from "./app-store.ts";
import { useConnectionStore } from "./connection-store.ts";
import { sessionInFront } from "./tabs.ts";

export type BottomTab = "sftp" | "quickcmd";

/** What the bottom panel shows now, if anything. An empty tab has no files, and takes the room for its connections. */
export function useShownBottomTab(): BottomTab | null {
  const { sftpPanelVisible, quickCmdPanelVisible, terminalVisible } = useAppStore();
  const hasSession = useConnectionStore((state) => sessionInFront(state) !== undefined);
  if (!sftpPanelVisible) return null;
  if (quickCmdPanelVisible) return "quickcmd";
  return hasSession || !terminalVisible ? "sftp" : null;
}

/** The status bar's switch: shows the bottom panel on a tab, or hides it when that tab is the one shown. */
export function selectBottomTab(tab: BottomTab): void {
  const { sftpPanelVisible, quickCmdPanelVisible, toggleSftpPanel } = useAppStore.getState();
  const isQuickCommands = tab === "quickcmd";
  const hasFiles = sessionInFront(useConnectionStore.getState()) !== undefined;
  const isShown = sftpPanelVisible && quickCmdPanelVisible === isQuickCommands && (isQuickCommands || hasFiles);
  if (isShown) toggleSftpPanel();
  else useAppStore.setState({ sftpPanelVisible: true, quickCmdPanelVisible: isQuickCommands });
}
