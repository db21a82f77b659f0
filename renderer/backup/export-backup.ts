/*
 * Builds the text of a backup, tests it, and only then asks for a path and writes it. A failure on
 * the way ends in one error notice instead of a rejection, so the caller need not catch it.
 */
import { MAX_TEXT_FILE_BYTES } from "../../bridge/limits.ts";
import type { CredentialBundle } from "../../bridge/records/vault.ts";
import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import { t } from "../texts/index.ts";
import { BACKUP_FILTERS, backupCredentialsOf, createConfigBackup, parseConfigBackup } from "./backup-file.ts";
import type { BackupData, ConfigBackupSelection } from "./sections.ts";

/** Writes the chosen sections to a file of the user's choice, and tells him how it went. */
export async function runExport(
  source: BackupData,
  selection: ConfigBackupSelection,
  bundle: CredentialBundle,
): Promise<void> {
  const { system } = window.zyravik;
  try {
    // One moment serves both the content and the file name, whose date is the first ten characters
    // of the UTC time.
    const now = new Date().toISOString();
    const backup = createConfigBackup(
      source,
      selection,
      await system.getAppVersion(),
      now,
      backupCredentialsOf(bundle),
    );
    const text = JSON.stringify(backup, null, 2);
    assertReadable(text);
    const path = await system.saveDialog({
      title: t("backupRestore.exportBackup"),
      defaultPath: `Zyravik_Backup_${now.slice(0, 10)}.json`,
      filters: BACKUP_FILTERS,
    });
    // A cancelled dialog ends quietly, without a notice.
    if (!path) return;
    await system.writeTextFile(path, text);
    notify("success", t("backupRestore.exportComplete"));
  } catch (error) {
    notify("error", t("backupRestore.exportFailed", { error: errorMessage(error) }));
  }
}

/** A backup that could not be imported again is not written. */
function assertReadable(text: string): void {
  try {
    // Counts bytes, not characters: 文 is one character but three bytes in UTF-8.
    if (new TextEncoder().encode(text).length > MAX_TEXT_FILE_BYTES) throw new Error(t("backupRestore.tooLarge"));
    parseConfigBackup(text);
  } catch (cause) {
    // Both failures get the same frame, with the reason inside it.
    throw new Error(t("backupRestore.exportSelfCheckFailed", { error: errorMessage(cause) }), { cause });
  }
}
