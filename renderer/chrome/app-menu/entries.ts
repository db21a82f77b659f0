import { hasDialog } from "../../shell/dialog-table.ts";
import { useAppStore } from "../../state/app-store.ts";
import type { DialogId } from "../../state/dialogs.ts";
import type { PlainTextKey } from "../../texts/keys.ts";
import { FRAME_PLACES } from "../frame-places.ts";
import { switchTheme } from "../switch-theme.ts";
import { applyWindowPreset } from "../window-presets.ts";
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

const app = () => useAppStore.getState();

/** The entries in their groups, without those whose dialog or view is not there. */
export function mainMenu(): (MenuEntry | SubmenuEntry)[][] {
  const newConnection = () => {
    app().setEditConnection(null);
    app().setActiveDialog("connection");
  };
  return groups<MenuEntry | SubmenuEntry>(
    [
      hasDialog("connection") && { text: "appMenu.newConnection", hint: "Ctrl+N", run: newConnection },
      dialog("connection-manager", "appMenu.connectionManager"),
    ],
    [submenu("appMenu.tools", toolsMenu()), submenu("appMenu.display", displayMenu())],
    [dialog("settings", "appMenu.settings", "Ctrl+,")],
    [
      dialog("suggestion", "appMenu.submitSuggestion"),
      dialog("about", "appMenu.about"),
      { text: "appMenu.quit", isDanger: true, run: () => window.zyravik.window.requestAppQuit() },
    ],
  );
}

function toolsMenu(): MenuEntry[][] {
  const lookUp = () => {
    app().setIpDetailTarget("");
    app().setActiveDialog("ip-detail");
  };
  // The list closes on presses elsewhere, so the press that chose this entry has to be over.
  const openTransfers = () =>
    setTimeout(() => document.querySelector<HTMLElement>("[data-transfer-trigger]")?.click(), 0);
  return groups<MenuEntry>([
    hasDialog("ip-detail") && { text: "appMenu.ipLookup", run: lookUp },
    dialog("ping-monitor", "appMenu.pingMonitor"),
    dialog("network-monitor", "appMenu.networkMonitor"),
    dialog("process-manager", "appMenu.processManager", "Ctrl+Shift+P"),
    dialog("tunnels", "appMenu.tunnelManager"),
    FRAME_PLACES.transfers !== undefined && { text: "appMenu.transferRecords", run: openTransfers },
  ]);
}

function displayMenu(): MenuEntry[][] {
  return [
    [
      { text: "appMenu.lightTheme", preview: previewTheme("light"), run: () => switchTheme("light") },
      { text: "appMenu.darkTheme", preview: previewTheme("dark"), run: () => switchTheme("dark") },
    ],
    [
      { text: "appMenu.smallWindow", run: () => applyWindowPreset("s") },
      { text: "appMenu.mediumWindow", run: () => applyWindowPreset("m") },
      { text: "appMenu.largeWindow", run: () => applyWindowPreset("l") },
    ],
    [
      {
        text: "appMenu.monitorPanel",
        hint: "Alt+←",
        preview: previewPane("sidebarVisible"),
        run: () => app().toggleSidebar(),
      },
      {
        text: "appMenu.terminalPanel",
        hint: "Alt+↑",
        preview: previewPane("terminalVisible"),
        run: () => app().toggleTerminal(),
      },
      {
        text: "appMenu.fileManagerPanel",
        hint: "Alt+↓",
        preview: previewPane("sftpPanelVisible"),
        run: () => app().toggleSftpPanel(),
      },
    ],
  ];
}

function dialog(id: DialogId, text: PlainTextKey, hint?: string): MenuEntry | false {
  return hasDialog(id) && { text, hint, run: () => app().setActiveDialog(id) };
}

function submenu(text: PlainTextKey, entries: MenuEntry[][]): SubmenuEntry | false {
  return entries.length > 0 && { text, submenu: entries };
}

function groups<Entry>(...lists: (Entry | false)[][]): Entry[][] {
  return lists.map((list) => list.filter((entry): entry is Entry => entry !== false)).filter((list) => list.length > 0);
}
