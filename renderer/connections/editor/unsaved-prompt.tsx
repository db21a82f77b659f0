import { TriangleAlert } from "lucide-react";
import { Button } from "../../kit/button.tsx";
import { QuestionDialog } from "../../kit/question/question-dialog.tsx";
import { useText } from "../../texts/index.ts";

interface UnsavedPromptProps {
  onDiscard(): void;
  onCancel(): void;
  onSave(): void;
}

/** Asks what becomes of the changes in a form that is about to close. */
export function UnsavedPrompt({ onDiscard, onCancel, onSave }: UnsavedPromptProps) {
  const t = useText();
  return (
    <QuestionDialog
      title={
        <>
          <TriangleAlert aria-hidden="true" />
          {t("connectionDialog.unsavedTitle")}
        </>
      }
      modalLayer="confirm"
      onCancel={onCancel}
      footer={
        <>
          <Button variant="danger" className="is-start" onClick={onDiscard}>
            {t("connectionDialog.discardChanges")}
          </Button>
          <Button variant="secondary" onClick={onCancel}>
            {t("connectionDialog.cancel")}
          </Button>
          <Button variant="primary" onClick={onSave} data-dialog-initial-focus>
            {t("connectionDialog.save")}
          </Button>
        </>
      }
    >
      <p>{t("connectionDialog.unsavedMessage")}</p>
    </QuestionDialog>
  );
}
