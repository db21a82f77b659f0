import { useEffect } from "react";
import { useConfirm } from "../../../kit/question/use-confirm.tsx";
import { usePrompt } from "../../../kit/question/use-prompt.tsx";
import { closeFileDialogs, useFileDialogStore } from "../dialog-store.ts";
import { applyChmod } from "../permissions.ts";
import { provideQuestions } from "../questions.ts";
import { ChmodDialog } from "./chmod-dialog.tsx";
import { PropertiesDialog } from "./properties-dialog.tsx";
import "./file-operation-dialogs.css";

/** Draws the dialogs and questions of the file operations. They end with the panel. */
export function FileOperationDialogs() {
  const { chmodDialog, propertiesInfo } = useFileDialogStore();
  const { confirm, dialog: confirmDialog } = useConfirm();
  const { prompt, dialog: promptDialog } = usePrompt();
  useEffect(() => provideQuestions({ confirm, prompt }), [confirm, prompt]);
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
      {confirmDialog}
      {promptDialog}
    </>
  );
}
