import type { StateCreator } from "zustand";
import type { AppState } from "./app-store.ts";

export interface PaneSlice {
  sidebarVisible: boolean;
  /** The bottom panel, whichever of its tabs it shows. */
  sftpPanelVisible: boolean;
  terminalVisible: boolean;
  /** The bottom panel shows the quick commands in place of the file manager. */
  quickCmdPanelVisible: boolean;
  toggleSidebar(): void;
  toggleSftpPanel(): void;
  toggleTerminal(): void;
  toggleQuickCmdPanel(): void;
  showSftpPanel(): void;
}

export const paneSlice: StateCreator<AppState, [], [], PaneSlice> = (set) => ({
  sidebarVisible: true,
  sftpPanelVisible: true,
  terminalVisible: true,
  quickCmdPanelVisible: false,
  toggleSidebar: () => set(({ sidebarVisible }) => ({ sidebarVisible: !sidebarVisible })),
  toggleSftpPanel: () => set(({ sftpPanelVisible }) => ({ sftpPanelVisible: !sftpPanelVisible })),
  toggleTerminal: () => set(({ terminalVisible }) => ({ terminalVisible: !terminalVisible })),
  toggleQuickCmdPanel: () => set(({ quickCmdPanelVisible }) => ({ quickCmdPanelVisible: !quickCmdPanelVisible })),
  showSftpPanel: () => set({ sftpPanelVisible: true }),
});
