import { useCallback, useLayoutEffect, useRef } from "react";
import { useText } from "../../texts/index.ts";
import { Button } from "../button.tsx";
import { TextInput } from "../text-input.tsx";
import { QuestionDialog } from "./question-dialog.tsx";
import { useQuestion } from "./use-question.ts";

interface PromptRequest {
  label: string;
  defaultValue?: string;
}

/** Asks the user for one line of text; null when there is none. The component draws `dialog` in its own output. */
export function usePrompt() {
  const { ask, answer, cancel, pending } = useQuestion<PromptRequest, string | null>(null);
  const dialog = pending && <PromptDialog key={pending.id} {...pending.question} onAnswer={answer} onCancel={cancel} />;
  const prompt = useCallback((label: string, defaultValue?: string) => ask({ label, defaultValue }), [ask]);
  return { prompt, dialog };
}

interface PromptDialogProps extends PromptRequest {
  onAnswer(text: string | null): void;
  onCancel(): void;
}

function PromptDialog({ label, defaultValue = "", onAnswer, onCancel }: PromptDialogProps) {
  const t = useText();
  const field = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => field.current?.select(), []);
  return (
    <QuestionDialog
      title={t("confirm.input")}
      modalLayer="prompt"
      onCancel={onCancel}
      onSubmit={() => onAnswer(field.current?.value.trim() || null)}
      footer={
        <>
          <Button variant="secondary" onClick={onCancel}>
            {t("confirm.cancel")}
          </Button>
          <Button type="submit" variant="primary">
            {t("confirm.ok")}
          </Button>
        </>
      }
    >
      <TextInput
        ref={field}
        defaultValue={defaultValue}
        placeholder={label}
        aria-label={label}
        data-prompt-input
        data-dialog-initial-focus
      />
    </QuestionDialog>
  );
}
