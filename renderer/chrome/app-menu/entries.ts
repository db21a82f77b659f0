/*
 * Builds the contents of the application's menu as plain data: groups of entries, where an entry
 * either runs something or holds a submenu with groups of its own. Entries spread a shared action
 * and add a text and, where they apply, a key hint, a mark and a preview. The marks are read from
 * the store and the window's preset while the arrays are built, so they show the moment of the
 * call to `mainMenu` and don't follow later changes.
 */
import { useAppStore } from "../../state/app-store.ts";
import type { PlainTextKey } from "../../texts/keys.ts";
import { ACTIONS } from "../actions.ts";
import { currentWindowPreset } from "../window-presets.ts";
import { type Preview, previewPane, previewTheme } from "./preview.ts";

export interface MenuEntry {
  text: PlainTextKey;
  /** The key that does the same, by default. */
  hint?: string;
  isDanger?: boolean;
  /** Shown while the pointer is over the entry. */
  preview?: Preview;
  /** Whether the entry's choice is the current one, or its pane is shown. Not set for plain actions. */
  isOn?: boolean;
  /**
   * The menu drops the result, a promise included, so a failure has to be dealt with inside the
   * action.
   */
  run(): unknown;
}

/**
 * The menu tells this from a `MenuEntry` by the presence of `submenu`. The text also names the
 * submenu that is open, so two of these must not share one.
 */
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
  const { theme, sidebarVisible, terminalVisible, sftpPanelVisible } = useAppStore.getState();
  const preset = currentWindowPreset();
  // Light is marked for whatever isn't dark, so exactly one theme has the mark. The sizes may all
  // go without, if the preset is none of the three.
  return [
    [
      { ...ACTIONS.lightTheme, text: "appMenu.lightTheme", isOn: theme !== "dark", preview: previewTheme("light") },
      { ...ACTIONS.darkTheme, text: "appMenu.darkTheme", isOn: theme === "dark", preview: previewTheme("dark") },
    ],
    [
      { ...ACTIONS.smallWindow, text: "appMenu.smallWindow", isOn: preset === "s" },
      { ...ACTIONS.mediumWindow, text: "appMenu.mediumWindow", isOn: preset === "m" },
      { ...ACTIONS.largeWindow, text: "appMenu.largeWindow", isOn: preset === "l" },
    ],
    [
      {
        ...ACTIONS.toggleSidebar,
        text: "appMenu.monitorPanel",
        isOn: sidebarVisible,
        hint: "Alt+←",
        preview: previewPane("sidebarVisible"),
      },
      {
        ...ACTIONS.toggleTerminal,
        text: "appMenu.terminalPanel",
        isOn: terminalVisible,
        hint: "Alt+↑",
        preview: previewPane("terminalVisible"),
      },
      {
        ...ACTIONS.toggleSftpPanel,
        text: "appMenu.fileManagerPanel",
        isOn: sftpPanelVisible,
        hint: "Alt+↓",
        preview: previewPane("sftpPanelVisible"),
      },
    ],
  ];
}
