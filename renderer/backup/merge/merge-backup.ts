/*
 * Combines local data and a backup into complete lists for each section, together with counts of
 * what changed. Sections that others refer to are merged first, and their id maps then redirect
 * the references in connections, quick commands and settings. Nothing is stored here, so the same
 * merge serves both the preview and the import.
 */
import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import type { AppSettings } from "../../../bridge/records/settings.ts";
import type { ConfigBackup } from "../backup-file.ts";
import {
  type BackupData,
  type BackupSection,
  CONFIG_BACKUP_SECTIONS,
  type ConfigBackupSelection,
  type ConfigBackupSource,
} from "../sections.ts";
import type { SectionMergeStats } from "./merge-by-key.ts";
import { firstFreePlaces, matchConnections, mergeConnections, mergeFolders } from "./merge-library.ts";
import {
  mergeColorSchemes,
  mergeCommandHistory,
  mergeQuickCommandGroups,
  mergeQuickCommands,
  mergeSshKeys,
} from "./merge-lists.ts";
import { mergeSettings, mergeUiPreferences, withLocalIds } from "./merge-settings.ts";

/** Whole lists, the local records included. */
export interface MergedBackup extends Omit<BackupData, "settings"> {
  /** None when the backup has no settings. */
  settings: AppSettings | null;
  /**
   * A local record that is completed counts as updated, while its imported counterpart may also
   * count as skipped.
   */
  stats: Record<BackupSection, SectionMergeStats>;
}

/**
 * Merges a backup into the local data, but writes nothing. Local records stay, and new ones get new ids.
 * `fileConnections` tell whose bookmarks the settings hold when the connections themselves are not imported.
 */
export function mergeBackup(
  local: ConfigBackupSource,
  backup: ConfigBackup,
  keepSecrets = backup.credentials !== undefined,
  fileConnections: ConnectionConfig[] = [],
): MergedBackup {
  // Taken from the local data before anything is added. Folders and connections share it because
  // they are sorted together in one tree.
  const firstFreePlace = firstFreePlaces(local);
  const folders = mergeFolders(local.folders, backup.folders ?? [], firstFreePlace);
  // Holds local and new folders alike, to recognise connections whose folder no longer exists.
  const folderIds = new Set(folders.result.map(({ id }) => id));
  const connections = mergeConnections(
    local.connections,
    backup.connections ?? [],
    folders.idMap,
    keepSecrets,
    folderIds,
    firstFreePlace,
  );
  // Later entries win in a Map, so an id assigned by the merge overrules one that was merely
  // matched through fileConnections.
  const connectionIds = new Map([...matchConnections(local.connections, fileConnections), ...connections.idMap]);
  const quickCommandGroups = mergeQuickCommandGroups(local.quickCommandGroups, backup.quickCommandGroups ?? []);
  const colorSchemes = mergeColorSchemes(local.colorSchemes, backup.colorSchemes ?? []);
  // The satisfies clause makes a forgotten section a type error. The cast on the returned object
  // could not reveal that, because Object.fromEntries loses the section names.
  const sections = Object.entries({
    folders,
    connections,
    quickCommandGroups,
    quickCommands: mergeQuickCommands(local.quickCommands, backup.quickCommands ?? [], quickCommandGroups.idMap),
    colorSchemes,
    settings: backup.settings
      ? mergeSettings(local.settings, withLocalIds(backup.settings, local.settings, colorSchemes.idMap, connectionIds))
      : { result: null, stats: { added: 0, skipped: 0 } },
    commandHistory: mergeCommandHistory(local.commandHistory, backup.commandHistory ?? []),
    uiPreferences: mergeUiPreferences(local.uiPreferences, backup.uiPreferences ?? {}),
    sshKeys: mergeSshKeys(local.sshKeys, backup.sshKeys ?? []),
  } satisfies { [Section in BackupSection]: { result: MergedBackup[Section]; stats: SectionMergeStats } });
  return {
    ...Object.fromEntries(sections.map(([section, { result }]) => [section, result])),
    stats: Object.fromEntries(sections.map(([section, { stats }]) => [section, stats])),
  } as MergedBackup;
}

/**
 * Skipped records are left out: a section with 2 added, 2 skipped and 1 updated contributes 3.
 * Sections without an updated count contribute only their additions.
 */
export function selectedChangeCount({ stats }: MergedBackup, selection: ConfigBackupSelection): number {
  return CONFIG_BACKUP_SECTIONS.filter((section) => selection[section]).reduce(
    (count, section) => count + stats[section].added + (stats[section].updated ?? 0),
    0,
  );
}
