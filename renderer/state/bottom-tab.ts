import { useAppStore } from "./app-store.ts";

export type BottomTab = "sftp" | "quickcmd";

/** The status bar's switch: shows the bottom panel on a tab, or hides it when that tab is the one shown. */
export function selectBottomTab(tab: BottomTab): void {
  const { sftpPanelVisible, quickCmdPanelVisible, toggleSftpPanel } = useAppStore.getState();
  const isQuickCommands = tab === "quickcmd";
  if (sftpPanelVisible && quickCmdPanelVisible === isQuickCommands) toggleSftpPanel();
  else useAppStore.setState({ sftpPanelVisible: true, quickCmdPanelVisible: isQuickCommands });
}
