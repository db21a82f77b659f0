/*
 * Asks in a dialog what to do with unsaved changes and hands the answer to `onAnswer`. It keeps no
 * state and does not close itself; saving, discarding and closing are up to the caller.
 */
import { TriangleAlert } from "lucide-react";
import { Button } from "../../kit/button.tsx";
import { QuestionDialog } from "../../kit/question/question-dialog.tsx";
import { useText } from "../../texts/index.ts";

/**
 * "cancel" settles nothing: the changes are neither saved nor dropped.
 */
export type UnsavedAnswer = "discard" | "cancel" | "save";

/** Asks what becomes of the changes in a form that is about to close. */
export function UnsavedPrompt({ onAnswer }: { onAnswer(answer: UnsavedAnswer): void }) {
  const t = useText();
  // Cancelling the dialog itself gives the same answer as the cancel button. The mark for initial
  // focus is on the save button, not on the one that discards.
  return (
    <QuestionDialog
      title={
        <>
          <TriangleAlert aria-hidden="true" />
          {t("connectionDialog.unsavedTitle")}
        </>
      }
      modalLayer="confirm"
      onCancel={() => onAnswer("cancel")}
      footer={
        <>
          <Button variant="danger" className="is-start" onClick={() => onAnswer("discard")}>
            {t("connectionDialog.discardChanges")}
          </Button>
          <Button variant="secondary" onClick={() => onAnswer("cancel")}>
            {t("connectionDialog.cancel")}
          </Button>
          <Button variant="primary" onClick={() => onAnswer("save")} data-dialog-initial-focus>
            {t("connectionDialog.save")}
          </Button>
        </>
      }
    >
      <p>{t("connectionDialog.unsavedMessage")}</p>
    </QuestionDialog>
  );
}
