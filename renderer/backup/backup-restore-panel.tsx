/*
 * Shows the part of the page where the user exports, imports or resets data. A hook reads the
 * stored data on mount and again on demand, and hands the panel a version without defaults. An
 * export goes from its button through a vault query, which picks the mode of the password dialog,
 * to the dialog's submit, which fetches the bundle and writes the file. One state value says which
 * of these dialogs is open, so opening one replaces another; a second one locks the buttons during
 * work. An import ends in a preview, which has a state of its own.
 */
import { Download, RefreshCw, Upload } from "lucide-react";
import { type FocusEvent, useCallback, useEffect, useMemo, useRef, useState } from "react";
import { Button } from "../kit/button.tsx";
import { Checkbox } from "../kit/checkbox.tsx";
import { FormSection } from "../kit/field.tsx";
import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import { t, useText } from "../texts/index.ts";
import { stripDefaultConfiguration } from "./backup-file.ts";
import { readBackupSource } from "./backup-source.ts";
import { BackupCredentialPasswordDialog } from "./credential-password-dialog.tsx";
import { runExport } from "./export-backup.ts";
import { FactoryResetDialog } from "./factory-reset-dialog.tsx";
import { chooseBackup, type ImportPreview } from "./import-preview.ts";
import { ImportPreviewDialog } from "./import-preview-dialog.tsx";
import {
  type BackupData,
  CONFIG_BACKUP_SECTIONS,
  type ConfigBackupSelection,
  type ConfigBackupSource,
  createConfigBackupSelection,
  getConfigBackupSectionCount,
  updateSelection,
} from "./sections.ts";
import "./backup.css";

const STATUS_TEXTS = {
  loading: "settingsExt.loading",
  ready: "backupRestore.dataReady",
  failed: "backupRestore.loadFailed",
} as const;

/** Exports the user's data to a file, merges such a file into it, or clears all of it. */
export function BackupRestorePanel() {
  const t = useText();
  const { exportSource, status, setSource, load } = useBackupSource();
  const isLoading = status === "loading";
  const [selection, setSelection] = useState(createConfigBackupSelection);
  const [busy, setBusy] = useState<"export" | "import">();
  const [dialog, setDialog] = useState<"export" | "set" | "replace" | "reset">();
  const [opensHere, setOpensHere] = useState(false);
  const [preview, setPreview] = useState<ImportPreview>();
  const closeDialog = () => setDialog(undefined);
  const isLocked = isLoading || busy !== undefined;
  // exportSource is there only after a first successful read. One chosen section is enough, even
  // an empty one.
  const canExport = exportSource !== undefined && Object.values(selection).includes(true);

  // An open dialog counts as not idle, because the focus belongs to it until it closes.
  const rememberStarter = useStarterFocus(!busy && !dialog && !preview);

  // A rejection by the vault leaves before closeDialog, so the password dialog stays open and
  // shows the error. runExport turns its own failures into notices, so the busy state ends after
  // those too.
  const exportWith = async (password: string) => {
    const { vault } = window.zyravik;
    // The new password has to be in place before the bundle is asked for with it.
    if (dialog === "replace") await vault.replacePassword(password);
    const bundle = await vault.exportBundle(password);
    closeDialog();
    setBusy("export");
    if (exportSource) await runExport(exportSource, selection, bundle);
    setBusy(undefined);
  };
  // Asks the vault which password is wanted before a dialog opens. If that fails, the state stays
  // as it was and a notice tells why.
  const askForPassword = async () => {
    try {
      const { portableRecoveryAvailable, currentDeviceId } = await window.zyravik.vault.status();
      // Decides whether a forgotten password can be replaced: the dialog offers that only when
      // there is a current device id.
      setOpensHere(currentDeviceId !== undefined);
      setDialog(portableRecoveryAvailable ? "export" : "set");
    } catch (error) {
      notify("error", t("backupRestore.exportFailed", { error: errorMessage(error) }));
    }
  };
  // Called from the reset dialog. The password dialog takes its place through the shared state;
  // with nothing to export, the reset dialog closes and a notice says so.
  const exportFirst = () => {
    if (canExport) return askForPassword();
    closeDialog();
    notify("info", t("backupRestore.nothingSelected"));
  };
  const chooseImport = async () => {
    setBusy("import");
    const chosen = await chooseBackup();
    // The chosen backup brings a source along, which replaces the one shown here. When nothing was
    // chosen, the old one stays.
    if (chosen) setSource(chosen.source);
    setPreview(chosen);
    setBusy(undefined);
  };

  return (
    <>
      <FormSection title={t("backupRestore.localData")} description={t("backupRestore.localDataDescription")}>
        <div className="backup-line">
          <p role="status">{t(STATUS_TEXTS[status])}</p>
          <Button
            iconOnly
            size="compact"
            icon={<RefreshCw aria-hidden="true" />}
            tooltip={t("backupRestore.refresh")}
            aria-label={t("backupRestore.refresh")}
            loading={isLoading}
            disabled={busy !== undefined}
            onClick={load}
          />
        </div>
        <SectionList source={exportSource} selection={selection} disabled={isLocked} onChange={setSelection} />
        <div className="backup-line">
          <p>{t("backupRestore.credentialsAlwaysIncluded")}</p>
          <Button
            variant="primary"
            icon={<Download aria-hidden="true" />}
            loading={busy === "export"}
            disabled={isLocked || !canExport}
            onFocus={rememberStarter}
            onClick={askForPassword}
          >
            {t("backupRestore.exportBackup")}
          </Button>
        </div>
      </FormSection>
      <FormSection title={t("backupRestore.restoreBackup")} description={t("backupRestore.restoreDescription")}>
        <div className="backup-line">
          <p>{t("backupRestore.credentialNotice")}</p>
          <Button
            variant="secondary"
            icon={<Upload aria-hidden="true" />}
            loading={busy === "import"}
            disabled={isLocked}
            onFocus={rememberStarter}
            onClick={chooseImport}
          >
            {t("backupRestore.chooseBackup")}
          </Button>
        </div>
      </FormSection>
      <FormSection
        className="backup-line backup-reset"
        title={t("backupRestore.resetSection")}
        description={t("backupRestore.resetSectionDescription")}
      >
        <Button variant="danger" disabled={busy !== undefined} onClick={() => setDialog("reset")}>
          {t("backupRestore.resetAction")}
        </Button>
      </FormSection>
      {dialog && dialog !== "reset" && (
        <BackupCredentialPasswordDialog
          // Another mode asks for another password.
          key={dialog}
          mode={dialog}
          onSubmit={exportWith}
          onForgotten={dialog === "export" && opensHere ? () => setDialog("replace") : undefined}
          onClose={closeDialog}
        />
      )}
      {dialog === "reset" && <FactoryResetDialog onExportFirst={exportFirst} onClose={closeDialog} />}
      {preview && <ImportPreviewDialog preview={preview} onClose={() => setPreview(undefined)} />}
    </>
  );
}

interface SectionListProps {
  /**
   * Undefined until a first read succeeds; a dash then stands in place of each count.
   */
  source: Partial<BackupData> | undefined;
  selection: ConfigBackupSelection;
  disabled: boolean;
  onChange(selection: ConfigBackupSelection): void;
}

/** The sections that an export can hold, with the number of their items. */
function SectionList({ source, selection, disabled, onChange }: SectionListProps) {
  const t = useText();
  return (
    <ul className="backup-sections">
      {CONFIG_BACKUP_SECTIONS.map((section) => (
        <li key={section}>
          <Checkbox
            label={t(`backupRestore.sections.${section}`)}
            checked={selection[section]}
            disabled={disabled}
            onChange={(isChosen) => onChange(updateSelection(selection, section, isChosen))}
          />
          <strong>{source ? getConfigBackupSectionCount(source, section) : "-"}</strong>
        </li>
      ))}
    </ul>
  );
}

/**
 * A button that starts an export or an import is disabled meanwhile, and so loses the focus. It gets the focus back
 * when the panel is idle again. The function returned is for the buttons' `onFocus`.
 */
function useStarterFocus(isIdle: boolean) {
  const starter = useRef<HTMLElement>(undefined);
  // Effects run after the commit, when the button is enabled again and can take the focus.
  useEffect(() => {
    // The body is the active element when nothing has the focus. If the user has moved on to
    // another element, that one keeps it.
    if (isIdle && document.activeElement === document.body) starter.current?.focus();
  }, [isIdle]);
  return ({ currentTarget }: FocusEvent<HTMLElement>) => {
    starter.current = currentTarget;
  };
}

/** What an export would write of the data as it was last read. */
function useBackupSource() {
  const [source, setSource] = useState<ConfigBackupSource>();
  const [isLoading, setLoading] = useState(true);
  // A failed read keeps the earlier source, so an export with it stays possible. The empty
  // dependency list keeps the function the same, so the effect below does not run again on later
  // renders.
  const load = useCallback(async () => {
    setLoading(true);
    try {
      setSource(await readBackupSource());
    } catch (error) {
      notify("error", errorMessage(error) || t("backupRestore.loadFailed"));
    }
    setLoading(false);
  }, []);
  // void drops the promise, which React would otherwise take for a cleanup function.
  useEffect(() => void load(), [load]);
  const exportSource = useMemo(() => source && stripDefaultConfiguration(source), [source]);
  // "failed" means that there is no source from any read. After one good read, a failed refresh
  // goes back to "ready" with the old data.
  const status: keyof typeof STATUS_TEXTS = isLoading ? "loading" : source ? "ready" : "failed";
  return { exportSource, status, setSource, load };
}
