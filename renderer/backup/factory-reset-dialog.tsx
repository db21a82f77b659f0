/*
 * Asks for confirmation before all data is cleared. The danger button stays disabled until the box
 * is ticked; pressing it locks the dialog and calls the core. The other button offers an export
 * first, and the caller decides what becomes of this dialog then.
 */
import { Download } from "lucide-react";
import { useState } from "react";
import { Button } from "../kit/button.tsx";
import { Checkbox } from "../kit/checkbox.tsx";
import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import { useText } from "../texts/index.ts";
import { BackupDialog } from "./backup-dialog.tsx";

export function FactoryResetDialog({ onExportFirst, onClose }: { onExportFirst(): void; onClose(): void }) {
  const t = useText();
  // Starts unticked each time the dialog is mounted, so a confirmation does not outlast it.
  const [isConfirmed, setConfirmed] = useState(false);
  const [isResetting, setResetting] = useState(false);

  // The core clears the page's storage too, once the user can no longer cancel; the application ends with that.
  const reset = async () => {
    // Set before the call, so that the dialog can be neither closed nor confirmed again while the
    // core works.
    setResetting(true);
    try {
      await window.zyravik.system.factoryReset();
    } catch (error) {
      // Only a failure unlocks the dialog. After a success it stays locked until the application
      // ends.
      setResetting(false);
      notify("error", t("backupRestore.resetFailed", { error: errorMessage(error) }));
    }
  };

  return (
    <BackupDialog
      className="backup-dialog is-danger"
      modalLayer="factory-reset"
      title={t("backupRestore.resetDialogTitle")}
      isBusy={isResetting}
      onClose={onClose}
      actions={
        <Button variant="danger" loading={isResetting} disabled={!isConfirmed} onClick={reset}>
          {t("backupRestore.resetConfirm")}
        </Button>
      }
    >
      <p>{t("backupRestore.resetDialogMessage")}</p>
      <div className="backup-line">
        <Checkbox
          label={t("backupRestore.resetConfirmCheckbox")}
          checked={isConfirmed}
          disabled={isResetting}
          onChange={setConfirmed}
        />
        <Button
          variant="secondary"
          icon={<Download aria-hidden="true" />}
          disabled={isResetting}
          onClick={onExportFirst}
        >
          {t("backupRestore.exportFirst")}
        </Button>
      </div>
    </BackupDialog>
  );
}
