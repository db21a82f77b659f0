/*
 * Lets the user pick sections of a parsed backup and passes the choice on to the import. The
 * dialog owns the selection, and the table only displays it and reports changes. The merge in the
 * preview already covers all sections, so a toggled checkbox changes what is counted but merges
 * nothing again. Confirming leads through the password question when secrets are at stake, then
 * builds an ImportRequest and runs it. The outcome of the run decides whether the dialog closes,
 * unlocks or stays busy.
 */
import { useMemo, useState } from "react";
import { Button } from "../kit/button.tsx";
import { Checkbox } from "../kit/checkbox.tsx";
import { useConfirm } from "../kit/question/use-confirm.tsx";
import { Table } from "../kit/table.tsx";
import { useText } from "../texts/index.ts";
import { BackupDialog } from "./backup-dialog.tsx";
import { stripDefaultConfiguration } from "./backup-file.ts";
import { BackupCredentialPasswordDialog } from "./credential-password-dialog.tsx";
import { type ImportRequest, runImport, skipCredentials, translateCredentials } from "./import-backup.ts";
import type { ImportPreview } from "./import-preview.ts";
import { selectedChangeCount } from "./merge/merge-backup.ts";
import {
  CONFIG_BACKUP_SECTIONS,
  type ConfigBackupSelection,
  createImportSelection,
  getConfigBackupSectionCount,
  hasSecretSections,
  updateSelection,
} from "./sections.ts";

/**
 * The names complete the text keys of the headings. The cells of a row are written out by hand, so
 * their order has to follow this one.
 */
const COUNT_COLUMNS = ["localCount", "backupCount", "addedCount", "skippedCount"] as const;

/** Shows what a backup would add, and imports the sections that the user chooses. */
export function ImportPreviewDialog({ preview, onClose }: { preview: ImportPreview; onClose(): void }) {
  // The figures shown come from this merge. The import itself reads the stored data again, so its
  // result can differ if that data has changed since.
  const { backup, merged } = preview;
  const t = useText();
  // The import asks its question through confirm, which can only appear because the question
  // element is rendered inside this dialog.
  const { confirm, dialog: question } = useConfirm();
  const [selection, setSelection] = useState(() => createImportSelection(backup));
  const [isAskingPassword, setAskingPassword] = useState(false);
  const [isBusy, setBusy] = useState(false);
  // Counts the entries of all connections in the file, whatever is selected: two connections with
  // 2 and 1 known hosts give 3.
  const trustedHosts = (backup.connections ?? []).flatMap(({ knownHosts }) => knownHosts ?? []).length;
  // A chosen section without items does not count, so the button stays disabled when nothing could
  // be imported.
  const hasItems = CONFIG_BACKUP_SECTIONS.some(
    (section) => selection[section] && getConfigBackupSectionCount(backup, section) > 0,
  );

  // With a password, this runs only after the secrets have been translated. A wrong password
  // rejects before that, so the password dialog is still open for another try.
  const run = async (request: ImportRequest) => {
    setAskingPassword(false);
    setBusy(true);
    const outcome = await runImport(request, confirm);
    // After an import the dialog stays busy until the page has gone.
    if (outcome === "unchanged") onClose();
    else if (outcome === "stopped") setBusy(false);
  };
  // Serves both the skip button and a backup that needs no password. The request is built at the
  // click, with the selection of that moment.
  const runWithoutSecrets = () => run(skipCredentials(backup, selection));

  // The password is asked for only if the file has credentials and a chosen section can hold
  // secrets. Otherwise the import starts at once.
  return (
    <BackupDialog
      className="backup-dialog is-wide"
      modalLayer="config-import-preview"
      title={t("backupRestore.importPreviewTitle")}
      isBusy={isBusy}
      onClose={onClose}
      actions={
        <Button
          variant="primary"
          loading={isBusy}
          disabled={!hasItems}
          onClick={() =>
            backup.credentials && hasSecretSections(selection) ? setAskingPassword(true) : runWithoutSecrets()
          }
        >
          {t("backupRestore.confirmImport", { count: selectedChangeCount(merged, selection) })}
        </Button>
      }
    >
      <PreviewTable preview={preview} selection={selection} disabled={isBusy} onChange={setSelection} />
      <div className="backup-dialog__notes">
        <p>{t("backupRestore.importPolicy")}</p>
        <p>{t(backup.credentials ? "backupRestore.backupHasCredentials" : "backupRestore.backupHasNoCredentials")}</p>
        {trustedHosts > 0 && <p>{t("backupRestore.trustedHostsNotice", { count: trustedHosts })}</p>}
      </div>
      {isAskingPassword && (
        <BackupCredentialPasswordDialog
          mode="import"
          onSubmit={async (password) => run(await translateCredentials(backup, selection, password))}
          onSkip={runWithoutSecrets}
          onClose={() => setAskingPassword(false)}
        />
      )}
      {question}
    </BackupDialog>
  );
}

interface PreviewTableProps {
  preview: ImportPreview;
  selection: ConfigBackupSelection;
  disabled: boolean;
  onChange(selection: ConfigBackupSelection): void;
}

/** Shows for each section how many items are here and in the backup, and what an import would do with them. */
function PreviewTable({ preview, selection, disabled, onChange }: PreviewTableProps) {
  const { backup, source, merged } = preview;
  const t = useText();
  // Kept between renders, since a toggled checkbox renders the table again while the source stays
  // the same.
  const local = useMemo(() => stripDefaultConfiguration(source), [source]);
  return (
    <Table>
      <thead>
        <tr>
          <th>{t("backupRestore.dataType")}</th>
          {COUNT_COLUMNS.map((column) => (
            <th key={column} className="is-number">
              {t(`backupRestore.${column}`)}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {CONFIG_BACKUP_SECTIONS.map((section) => {
          // Zero makes the row grey out in effect: its checkbox is disabled and shown unchecked,
          // even if the selection says true.
          const count = getConfigBackupSectionCount(backup, section);
          return (
            <tr key={section} className={count === 0 ? "is-empty" : undefined}>
              <th scope="row">
                <Checkbox
                  label={t(`backupRestore.sections.${section}`)}
                  checked={count > 0 && selection[section]}
                  disabled={count === 0 || disabled}
                  onChange={(isChosen) => onChange(updateSelection(selection, section, isChosen))}
                />
              </th>
              <td className="is-number">{getConfigBackupSectionCount(local, section)}</td>
              <td className="is-number">{count}</td>
              <td className="is-number">{merged.stats[section].added}</td>
              <td className="is-number">{merged.stats[section].skipped}</td>
            </tr>
          );
        })}
      </tbody>
    </Table>
  );
}
