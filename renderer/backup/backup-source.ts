/*
 * Gathers the sections of a backup from the two stores and the UI preferences into one object, and
 * fails as a whole if one read does.
 */
import type { ConfigBackupSource } from "./sections.ts";
import { readUiPreferences } from "./ui-preferences.ts";

/** The data of this installation as it is stored now, its secrets sealed. */
export async function readBackupSource(): Promise<ConfigBackupSource> {
  const { store, keystore } = window.zyravik;
  // The names are matched to the calls by position alone, so both lists have to keep the same
  // order.
  const [connections, folders, settings, colorSchemes, quickCommands, quickCommandGroups, commandHistory, sshKeys] =
    await Promise.all([
      store.getConnections(),
      store.getFolders(),
      store.getSettings(),
      store.getColorSchemes(),
      store.getQuickCommands(),
      store.getQuickCommandGroups(),
      store.getCommandHistory(),
      keystore.listForBackup(),
    ]);
  const uiPreferences = readUiPreferences();
  return {
    connections,
    folders,
    settings,
    colorSchemes,
    quickCommands,
    quickCommandGroups,
    commandHistory,
    uiPreferences,
    sshKeys,
  };
}
