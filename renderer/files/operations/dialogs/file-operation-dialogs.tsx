import { useEffect } from "react";
import { useConfirm } from "../../../kit/question/use-confirm.tsx";
import { usePrompt } from "../../../kit/question/use-prompt.tsx";
import { useQuestion } from "../../../kit/question/use-question.ts";
import { closeFileDialogs, useFileDialogStore } from "../dialog-store.ts";
import { applyChmod } from "../permissions.ts";
import { PASTE_CANCELLED, type PasteConflict, type PasteConflictAnswer, provideQuestions } from "../questions.ts";
import { ChmodDialog } from "./chmod-dialog.tsx";
import { PasteConflictDialog } from "./paste-conflict-dialog.tsx";
import { PropertiesDialog } from "./properties-dialog.tsx";
import "./file-operation-dialogs.css";

/** Draws the dialogs and questions of the file operations. They end with the panel. */
export function FileOperationDialogs() {
  const { chmodDialog, propertiesInfo } = useFileDialogStore();
  const { confirm, dialog: confirmDialog } = useConfirm();
  const { prompt, dialog: promptDialog } = usePrompt();
  const { ask: pasteConflict, answer, pending } = useQuestion<PasteConflict, PasteConflictAnswer>(PASTE_CANCELLED);
  useEffect(() => provideQuestions({ confirm, prompt, pasteConflict }), [confirm, prompt, pasteConflict]);
  useEffect(() => closeFileDialogs, []);

  return (
    <>
      {chmodDialog && (
        <ChmodDialog
          currentPermissions={chmodDialog.permissions}
          onApply={(mode, isRecursive) => void applyChmod(chmodDialog, mode, isRecursive)}
          onClose={closeFileDialogs}
        />
      )}
      {propertiesInfo && <PropertiesDialog key={propertiesInfo.entry.path} {...propertiesInfo} />}
      {pending && <PasteConflictDialog key={pending.id} conflict={pending.question} onAnswer={answer} />}
      {confirmDialog}
      {promptDialog}
    </>
  );
}
