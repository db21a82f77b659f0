import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import type { Confirm } from "../kit/question/confirm.ts";
import { saveBeforeLeaving } from "../state/before-leaving.ts";
import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import { queueNoticeForNextBoot } from "../state/pending-notice.ts";
import { reloadPage } from "../tab-transfer/page-reload.ts";
import { switchLanguage, t } from "../texts/index.ts";
import type { ConfigBackup } from "./backup-file.ts";
import { readBackupSource } from "./backup-source.ts";
import { mergeBackup, selectedChangeCount } from "./merge/merge-backup.ts";
import { selectKeysToWrite } from "./merge/merge-lists.ts";
import { applyBackupSecrets, collectBackupSecrets, withoutKeyMaterial } from "./secret-slots.ts";
import { type BackupSection, type ConfigBackupSelection, selectConfigBackupSections } from "./sections.ts";
import { writeUiPreferences } from "./ui-preferences.ts";

/** The chosen sections of a backup, with their secrets either readable here or left out. */
export interface ImportRequest {
  backup: ConfigBackup;
  selection: ConfigBackupSelection;
  /** All connections of the file, chosen or not: the bookmarks in the settings refer to them. */
  fileConnections?: ConnectionConfig[];
  hasSecrets: boolean;
  /** How many secrets of the file do not arrive. */
  lostSecrets: number;
}

export function skipCredentials(file: ConfigBackup, selection: ConfigBackupSelection): ImportRequest {
  const backup = selectConfigBackupSections(file, selection);
  const lostSecrets = collectBackupSecrets(backup.connections, backup.sshKeys).slots.length;
  // A key whose material cannot be decrypted here is stored without it. Otherwise it would count as present, and a
  // later import with the password would skip it.
  if (backup.credentials) backup.sshKeys &&= backup.sshKeys.map(withoutKeyMaterial);
  return { backup, selection, fileConnections: file.connections, hasSecrets: false, lostSecrets };
}

/** Encrypts the secrets with the key of this installation. A wrong password fails with the vault's message. */
export async function translateCredentials(
  file: ConfigBackup,
  selection: ConfigBackupSelection,
  password: string,
): Promise<ImportRequest> {
  const backup = selectConfigBackupSections(file, selection);
  const { connections = [], sshKeys = [], credentials } = backup;
  if (!credentials) throw new Error(t("backupRestore.credentialPasswordWrong"));
  const { slots, values } = collectBackupSecrets(connections, sshKeys);
  const { secrets, skippedSlots } = await window.zyravik.vault.translateSecrets(password, credentials, values);
  // A secret that could not be decrypted becomes empty: the user is then asked for the password when he connects.
  // Encrypted with a foreign key, it would fail every attempt to connect.
  const translated = applyBackupSecrets(
    connections,
    sshKeys,
    slots,
    secrets.map((secret) => secret ?? ""),
  );
  return {
    backup: { ...backup, ...translated },
    selection,
    fileConnections: file.connections,
    hasSecrets: true,
    lostSecrets: skippedSlots.length,
  };
}

/**
 * Merges the backup into the stored data and reloads the page. In every other case the user is notified of the outcome.
 */
export async function runImport(
  request: ImportRequest,
  confirm: Confirm,
): Promise<"imported" | "unchanged" | "stopped"> {
  try {
    if ((await planImport(request)).changes === 0) {
      notify("info", t("backupRestore.noChanges"));
      return "unchanged";
    }
    await saveBeforeLeaving();
    // Whole lists are written, so they are made of what is stored at this moment.
    const plan = await planImport(request);
    const refusedPreferences = await writePlan(plan);
    // The notice appears after the reload, when the page already uses the imported language.
    if (plan.settings) await switchLanguage(plan.settings.language);
    const notes = notesOn(request, plan.regrouped, refusedPreferences);
    queueNoticeForNextBoot({
      type: notes.length > 0 ? "warning" : "success",
      message: [t("backupRestore.importComplete", { count: plan.changes }), ...notes].join(" "),
    });
    return (await reloadPage(confirm)) ? "imported" : "stopped";
  } catch (error) {
    notify("error", t("backupRestore.importFailed", { error: errorMessage(error) }));
    return "stopped";
  }
}

/** Merges the backup into the stored data, but writes nothing. Fails if the core would refuse any of it. */
async function planImport({ backup, selection, fileConnections, hasSecrets }: ImportRequest) {
  const source = await readBackupSource();
  const merged = mergeBackup(source, backup, hasSecrets, fileConnections);
  const folderIds = new Set(merged.folders.map(({ id }) => id));
  const isOrphan = ({ folderId }: ConnectionConfig) => folderId !== undefined && !folderIds.has(folderId);
  const hasQuickCommands = selection.quickCommands || selection.quickCommandGroups;
  const chosen = {
    connections: merged.connections.map((one) =>
      isOrphan(one) ? { ...one, folderId: undefined, sortOrder: undefined } : one,
    ),
    folders: merged.folders,
    settings: merged.settings ?? undefined,
    colorSchemes: merged.colorSchemes,
    quickCommands: merged.quickCommands,
    quickCommandGroups: merged.quickCommandGroups,
    commandHistory: merged.commandHistory,
    uiPreferences: merged.uiPreferences,
    sshKeys: selectKeysToWrite(merged.sshKeys, source.sshKeys),
  };
  const { uiPreferences, ...lists }: Partial<typeof chosen> = selectConfigBackupSections(chosen, {
    ...selection,
    quickCommands: hasQuickCommands,
    quickCommandGroups: hasQuickCommands,
  });
  await checkLists(lists);
  const regrouped = selection.connections ? merged.connections.filter(isOrphan).length : 0;
  return { ...lists, source, uiPreferences, regrouped, changes: selectedChangeCount(merged, selection) };
}

/** The core says which rule is broken; the user also needs the section, so that he can leave it out. */
async function checkLists(lists: Parameters<typeof window.zyravik.store.checkImport>[0]): Promise<void> {
  const { checkImport } = window.zyravik.store;
  try {
    await checkImport(lists);
  } catch (error) {
    for (const [section, list] of Object.entries(lists)) {
      await checkImport({ [section]: list }).catch((cause) => {
        throw new Error(`${t(`backupRestore.sections.${section as BackupSection}`)}: ${errorMessage(cause)}`, {
          cause,
        });
      });
    }
    throw error;
  }
}

/** Returns the number of preferences that could not be stored. */
async function writePlan(plan: Awaited<ReturnType<typeof planImport>>): Promise<number> {
  const { store, keystore, sftp } = window.zyravik;
  const { quickCommands, quickCommandGroups, source } = plan;
  if (plan.connections) await store.saveConnections(plan.connections, source.connections);
  if (plan.folders) await store.saveFolders(plan.folders, source.folders);
  if (plan.settings) {
    await store.saveSettings(plan.settings, source.settings);
    // The core reads the stored limit only when it starts.
    await sftp.setRateLimit(plan.settings.sftp.transferRateLimit ?? 0);
  }
  if (plan.colorSchemes) await store.saveColorSchemes(plan.colorSchemes, source.colorSchemes);
  if (quickCommands && quickCommandGroups) {
    const before = { commands: source.quickCommands, groups: source.quickCommandGroups };
    await store.saveQuickCommandAll(quickCommands, quickCommandGroups, before);
  }
  if (plan.commandHistory) await store.saveCommandHistory(plan.commandHistory);
  const refused = writeUiPreferences(plan.uiPreferences ?? {});
  for (const key of plan.sshKeys ?? []) await keystore.save(key);
  return refused;
}

function notesOn(
  { backup, hasSecrets, lostSecrets }: ImportRequest,
  regrouped: number,
  refusedPreferences: number,
): string[] {
  const folderIds = new Set(backup.folders?.map(({ id }) => id));
  const unmapped = backup.connections?.filter(({ folderId }) => folderId && !folderIds.has(folderId)).length ?? 0;
  const counts = [
    ["backupRestore.connectionsRegrouped", regrouped],
    ["backupRestore.foldersUnmapped", unmapped],
    [hasSecrets ? "backupRestore.credentialsUnreadable" : "backupRestore.credentialsSkipped", lostSecrets],
    ["backupRestore.uiPreferencesSkipped", refusedPreferences],
  ] as const;
  return counts.filter(([, count]) => count > 0).map(([key, count]) => t(key, { count }));
}
