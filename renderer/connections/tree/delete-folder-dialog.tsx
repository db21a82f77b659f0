/*
 * Asks for confirmation before a folder goes to the trash, then carries that out through the
 * connection store. Cancelling only calls onClose, while confirming waits for the store's change
 * and then calls onClose and onDeleted, in that order. A failure calls neither, so the question
 * stays up and can be answered again.
 */
import { useState } from "react";
import type { ConnectionFolder } from "../../../bridge/records/connections.ts";
import { Button } from "../../kit/button.tsx";
import { QuestionDialog } from "../../kit/question/question-dialog.tsx";
import { useConnectionStore } from "../../state/connection-store.ts";
import { errorMessage } from "../../state/error-message.ts";
import { notify } from "../../state/notify.ts";
import { EmphasisedText } from "../../texts/emphasised-text.tsx";
import { splitAtEmphasis, useText } from "../../texts/index.ts";

interface DeleteFolderDialogProps {
  folder: ConnectionFolder;
  onClose(): void;
  onDeleted(): void;
}

export function DeleteFolderDialog({ folder, onClose, onDeleted }: DeleteFolderDialogProps) {
  const t = useText();
  const [isDeleting, setDeleting] = useState(false);

  const confirmDeleteFolder = async () => {
    // Reset only in the catch branch: a failure has to make the button usable again, while success
    // goes on to onClose.
    setDeleting(true);
    try {
      // A rejected promise skips both callbacks below, so onDeleted is called only once the change
      // has gone through.
      await useConnectionStore.getState().changeInCore(() => window.zyravik.store.trashFolder(folder.id));
      onClose();
      onDeleted();
    } catch (error) {
      setDeleting(false);
      // An error that yields no message is shown in its string form, so that the notice still says
      // something.
      notify("error", t("connectionManager.deleteFailed", { message: errorMessage(error) || String(error) }));
    }
  };

  return (
    <QuestionDialog
      title={t("connectionTree.confirmDelete")}
      modalLayer="confirm"
      danger
      onCancel={onClose}
      footer={
        <>
          <Button variant="secondary" onClick={onClose} data-dialog-initial-focus>
            {t("confirm.cancel")}
          </Button>
          <Button variant="danger" loading={isDeleting} onClick={confirmDeleteFolder}>
            {t("connectionTree.delete")}
          </Button>
        </>
      }
    >
      <p>
        <EmphasisedText parts={splitAtEmphasis("connectionTree.deleteFolderMessage", { name: folder.name })} />
        <br />
        {t("connectionTree.deleteFolderRetention")}
      </p>
    </QuestionDialog>
  );
}
