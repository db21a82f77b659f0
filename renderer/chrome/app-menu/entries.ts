import type { PlainTextKey } from "../../texts/keys.ts";
import { ACTIONS } from "../actions.ts";
import { type Preview, previewPane, previewTheme } from "./preview.ts";

export interface MenuEntry {
  text: PlainTextKey;
  /** The key that does the same, by default. */
  hint?: string;
  isDanger?: boolean;
  /** What the pointer resting on the entry shows. */
  preview?: Preview;
  run(): unknown;
}

export interface SubmenuEntry {
  text: PlainTextKey;
  submenu: MenuEntry[][];
}

/** The entries in their groups. */
export function mainMenu(): (MenuEntry | SubmenuEntry)[][] {
  return [
    [
      { ...ACTIONS.newConnection, text: "appMenu.newConnection", hint: "Ctrl+N" },
      { ...ACTIONS.connectionManager, text: "appMenu.connectionManager" },
    ],
    [
      { text: "appMenu.tools", submenu: toolsMenu() },
      { text: "appMenu.display", submenu: displayMenu() },
    ],
    [{ ...ACTIONS.settings, text: "appMenu.settings", hint: "Ctrl+," }],
    [
      { ...ACTIONS.submitSuggestion, text: "appMenu.submitSuggestion" },
      { ...ACTIONS.about, text: "appMenu.about" },
      { ...ACTIONS.quit, text: "appMenu.quit", isDanger: true },
    ],
  ];
}

function toolsMenu(): MenuEntry[][] {
  return [
    [
      { ...ACTIONS.ipLookup, text: "appMenu.ipLookup" },
      { ...ACTIONS.pingMonitor, text: "appMenu.pingMonitor" },
      { ...ACTIONS.networkMonitor, text: "appMenu.networkMonitor" },
      { ...ACTIONS.processManager, text: "appMenu.processManager", hint: "Ctrl+Shift+P" },
      { ...ACTIONS.tunnelManager, text: "appMenu.tunnelManager" },
      { ...ACTIONS.transferRecords, text: "appMenu.transferRecords" },
    ],
  ];
}

function displayMenu(): MenuEntry[][] {
  return [
    [
      { ...ACTIONS.lightTheme, text: "appMenu.lightTheme", preview: previewTheme("light") },
      { ...ACTIONS.darkTheme, text: "appMenu.darkTheme", preview: previewTheme("dark") },
    ],
    [
      { ...ACTIONS.smallWindow, text: "appMenu.smallWindow" },
      { ...ACTIONS.mediumWindow, text: "appMenu.mediumWindow" },
      { ...ACTIONS.largeWindow, text: "appMenu.largeWindow" },
    ],
    [
      { ...ACTIONS.toggleSidebar, text: "appMenu.monitorPanel", hint: "Alt+←", preview: previewPane("sidebarVisible") },
      {
        ...ACTIONS.toggleTerminal,
        text: "appMenu.terminalPanel",
        hint: "Alt+↑",
        preview: previewPane("terminalVisible"),
      },
      {
        ...ACTIONS.toggleSftpPanel,
        text: "appMenu.fileManagerPanel",
        hint: "Alt+↓",
        preview: previewPane("sftpPanelVisible"),
      },
    ],
  ];
}
