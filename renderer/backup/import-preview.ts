import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import { t } from "../texts/index.ts";
import { BACKUP_FILTERS, BackupFileError, type ConfigBackup, parseConfigBackup } from "./backup-file.ts";
import { readBackupSource } from "./backup-source.ts";
import { type MergedBackup, mergeBackup } from "./merge/merge-backup.ts";
import type { ConfigBackupSource } from "./sections.ts";

/** A backup beside the local data, and what all of its sections would make of that. */
export interface ImportPreview {
  backup: ConfigBackup;
  source: ConfigBackupSource;
  merged: MergedBackup;
}

const PROBLEM_TEXTS = {
  "invalid-backup": "backupRestore.invalidBackup",
  "newer-version": "backupRestore.newerVersion",
  "format-mismatch": "backupRestore.formatMismatch",
} as const;

/** Lets the user choose a backup file. Returns nothing when he cancels, or has been told why it is of no use. */
export async function chooseBackup(): Promise<ImportPreview | undefined> {
  const { system } = window.zyravik;
  try {
    const path = await system.selectFile({ title: t("backupRestore.chooseBackup"), filters: BACKUP_FILTERS });
    if (!path) return undefined;
    const backup = parseConfigBackup(await system.readTextFile(path));
    return previewOf(backup, await readBackupSource());
  } catch (error) {
    if (error instanceof BackupFileError) notify("error", t(PROBLEM_TEXTS[error.problem]));
    else notify("error", t("backupRestore.importFailed", { error: errorMessage(error) }));
    return undefined;
  }
}

function previewOf(backup: ConfigBackup, source: ConfigBackupSource): ImportPreview {
  try {
    return { backup, source, merged: mergeBackup(source, backup) };
  } catch (cause) {
    // Until now only the file's outline was checked. The merge reads the records, and throws when something else stands
    // in their place.
    throw new BackupFileError("invalid-backup", { cause });
  }
}
