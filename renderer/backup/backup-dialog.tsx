import type { ReactNode } from "react";
import { Button } from "../kit/button.tsx";
import { DialogShell, type DialogShellProps } from "../kit/dialog/dialog-shell.tsx";
import { useText } from "../texts/index.ts";

interface BackupDialogProps extends Omit<DialogShellProps, "footer"> {
  /** While it is set, nothing closes the dialog. */
  isBusy: boolean;
  /** The buttons after Cancel. */
  actions: ReactNode;
}

/** The frame of the dialogs that the backup page opens. */
export function BackupDialog({ isBusy, actions, onClose, ...shell }: BackupDialogProps) {
  const t = useText();
  return (
    <DialogShell
      {...shell}
      overlayClassName="backup-overlay"
      contentClassName="backup-dialog__body"
      closeDisabled={isBusy}
      onClose={() => isBusy || onClose()}
      footer={
        <>
          <Button variant="secondary" disabled={isBusy} onClick={onClose}>
            {t("settings.cancel")}
          </Button>
          {actions}
        </>
      }
    />
  );
}
