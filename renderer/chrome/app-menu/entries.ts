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
  isAvailable?(): boolean;
  run(): unknown;
}

export interface SubmenuEntry {
  text: PlainTextKey;
  submenu: MenuEntry[][];
}

/** The entries in their groups, without those whose dialog or view is not there. */
export function mainMenu(): (MenuEntry | SubmenuEntry)[][] {
  return groups<MenuEntry | SubmenuEntry>(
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
  );
}

function toolsMenu(): MenuEntry[][] {
  return groups<MenuEntry>([
    { ...ACTIONS.ipLookup, text: "appMenu.ipLookup" },
    { ...ACTIONS.pingMonitor, text: "appMenu.pingMonitor" },
    { ...ACTIONS.networkMonitor, text: "appMenu.networkMonitor" },
    { ...ACTIONS.processManager, text: "appMenu.processManager", hint: "Ctrl+Shift+P" },
    { ...ACTIONS.tunnelManager, text: "appMenu.tunnelManager" },
    { ...ACTIONS.transferRecords, text: "appMenu.transferRecords" },
  ]);
}

function displayMenu(): MenuEntry[][] {
  return groups<MenuEntry>(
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
  );
}

function groups<Entry extends MenuEntry | SubmenuEntry>(...lists: Entry[][]): Entry[][] {
  return lists.map((list) => list.filter(isOffered)).filter((list) => list.length > 0);
}

const isOffered = (entry: MenuEntry | SubmenuEntry): boolean =>
  "submenu" in entry ? entry.submenu.length > 0 : (entry.isAvailable?.() ?? true);
