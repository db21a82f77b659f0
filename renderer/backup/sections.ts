import { isRecord } from "../../bridge/json.ts";
import type { CommandHistoryEntry } from "../../bridge/records/command-history.ts";
import type { ConnectionConfig, ConnectionFolder } from "../../bridge/records/connections.ts";
import type { SshKeyRecord } from "../../bridge/records/keys.ts";
import type { QuickCommand, QuickCommandGroup } from "../../bridge/records/quick-commands.ts";
import type { AppSettings, ColorScheme } from "../../bridge/records/settings.ts";
import type { UiPreferences } from "./ui-preferences.ts";

/** What a backup can carry. */
export interface BackupData {
  connections: ConnectionConfig[];
  folders: ConnectionFolder[];
  quickCommands: QuickCommand[];
  quickCommandGroups: QuickCommandGroup[];
  colorSchemes: ColorScheme[];
  settings: Partial<AppSettings>;
  commandHistory: CommandHistoryEntry[];
  uiPreferences: UiPreferences;
  sshKeys: SshKeyRecord[];
}

/** The data of this installation. */
export type ConfigBackupSource = BackupData & { settings: AppSettings };

export type BackupSection = keyof BackupData;
export type ConfigBackupSelection = Record<BackupSection, boolean>;

/** In the order in which they are shown. */
export const CONFIG_BACKUP_SECTIONS: readonly BackupSection[] = [
  "connections",
  "folders",
  "quickCommands",
  "quickCommandGroups",
  "colorSchemes",
  "settings",
  "commandHistory",
  "uiPreferences",
  "sshKeys",
];

/** In each pair, the records of the first section refer to those of the second. */
const SECTION_DEPENDENCIES = [
  ["connections", "folders"],
  ["quickCommands", "quickCommandGroups"],
  ["settings", "colorSchemes"],
] as const;

export const createConfigBackupSelection = (isChosen = true): ConfigBackupSelection =>
  Object.fromEntries(CONFIG_BACKUP_SECTIONS.map((section) => [section, isChosen])) as ConfigBackupSelection;

/** Choosing a section chooses what it depends on; leaving one out leaves out what depends on it. */
export function updateSelection(
  selection: ConfigBackupSelection,
  section: BackupSection,
  isChosen: boolean,
): ConfigBackupSelection {
  const next = { ...selection, [section]: isChosen };
  for (const [dependent, dependency] of SECTION_DEPENDENCIES) {
    if (isChosen && section === dependent) next[dependency] = true;
    if (!isChosen && section === dependency) next[dependent] = false;
  }
  return next;
}

export function createImportSelection(backup: Partial<BackupData>): ConfigBackupSelection {
  return CONFIG_BACKUP_SECTIONS.filter((section) => getConfigBackupSectionCount(backup, section) > 0).reduce(
    (selection, section) => updateSelection(selection, section, true),
    createConfigBackupSelection(false),
  );
}

/** The settings count as one item. */
export function getConfigBackupSectionCount(data: Partial<BackupData>, section: BackupSection): number {
  const content: unknown = data[section];
  if (Array.isArray(content)) return content.length;
  const count = isRecord(content) ? Object.keys(content).length : 0;
  return section === "settings" ? Math.min(count, 1) : count;
}

/** A copy without the sections that are not chosen. */
export function selectConfigBackupSections<Backup extends Partial<BackupData>>(
  backup: Backup,
  selection: ConfigBackupSelection,
): Backup {
  const selected = { ...backup };
  for (const section of CONFIG_BACKUP_SECTIONS) if (!selection[section]) delete selected[section];
  return selected;
}

export const hasSecretSections = ({ connections, sshKeys }: ConfigBackupSelection): boolean => connections || sshKeys;
