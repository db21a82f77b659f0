import { type FormEvent, useId, useState } from "react";
import type { FeedbackResult } from "../../bridge/records/services.ts";
import { Banner } from "../kit/banner.tsx";
import { Button } from "../kit/button.tsx";
import { DialogShell } from "../kit/dialog/dialog-shell.tsx";
import { Field } from "../kit/field.tsx";
import { joinClasses } from "../kit/join-classes.ts";
import { useGuardedClose } from "../kit/question/use-guarded-close.tsx";
import { Select } from "../kit/select/select.tsx";
import { TextAreaInput, TextInput } from "../kit/text-input.tsx";
import { keptDraft } from "../state/dialog-drafts.ts";
import { errorMessage } from "../state/error-message.ts";
import type { DialogProps } from "../state/open-dialog.ts";
import { t, useText } from "../texts/index.ts";
import { useServiceStore } from "./service-store.ts";
import "./feedback-dialog.css";

const CATEGORIES = [
  ["suggestion", "submitSuggestion.categorySuggestion"],
  ["bug", "submitSuggestion.categoryBug"],
  ["question", "submitSuggestion.categoryQuestion"],
  ["other", "submitSuggestion.categoryOther"],
] as const;
const EMPTY = { category: "suggestion", content: "", contact: "" };
const MIN_CONTENT_LENGTH = 5;
const MAX_CONTENT_LENGTH = 2000;
const MAX_CONTACT_LENGTH = 120;

/** Sends a message to the maker. What was typed stays after sending, so that a failure loses nothing. */
export function SubmitSuggestionDialog({ onClose }: DialogProps) {
  const t = useText();
  const id = useId();
  const hasService = useServiceStore((service) => service.hasFeedbackService);
  const [start] = useState(() => keptDraft<typeof EMPTY>("suggestion") ?? EMPTY);
  const [category, setCategory] = useState(start.category);
  const [content, setContent] = useState(start.content);
  const [contact, setContact] = useState(start.contact);
  const [isSubmitting, setSubmitting] = useState(false);
  const [result, setResult] = useState<FeedbackResult | null>(null);
  const message = content.trim();
  const hasChanges = message !== "" && !result?.ok;
  const draft = { category, content, contact };
  const { requestClose, question } = useGuardedClose(hasChanges, onClose, "suggestion", draft);
  const canSubmit = hasService && message.length >= MIN_CONTENT_LENGTH && !isSubmitting;

  async function handleSubmit(event: FormEvent): Promise<void> {
    event.preventDefault();
    if (!canSubmit) return;
    setSubmitting(true);
    try {
      setResult(await window.zyravik.feedback.submit({ category, content: message, contact: contact.trim() }));
    } catch (error) {
      setResult({ ok: false, error: errorMessage(error) });
    }
    setSubmitting(false);
  }

  const footer = (
    <>
      <Button className="is-start" disabled={isSubmitting} onClick={onClose}>
        {t("submitSuggestion.cancel")}
      </Button>
      <Button variant="primary" type="submit" loading={isSubmitting} disabled={!canSubmit}>
        {t(isSubmitting ? "submitSuggestion.submitting" : "submitSuggestion.submit")}
      </Button>
    </>
  );
  return (
    <DialogShell
      className="feedback"
      contentClassName="feedback__fields"
      title={t("submitSuggestion.title")}
      footer={footer}
      formProps={{ onSubmit: handleSubmit }}
      onClose={requestClose}
      rootAccessory={question}
    >
      {!hasService && <Banner tone="warning">{t("submitSuggestion.noService")}</Banner>}
      <Field layout="stacked" label={t("submitSuggestion.type")} htmlFor={`${id}-type`}>
        <Select
          id={`${id}-type`}
          value={category}
          options={CATEGORIES.map(([value, label]) => ({ value, label: t(label) }))}
          onChange={setCategory}
        />
      </Field>
      <Field layout="stacked" label={t("submitSuggestion.content")} htmlFor={`${id}-content`}>
        <TextAreaInput
          id={`${id}-content`}
          rows={6}
          maxLength={MAX_CONTENT_LENGTH}
          placeholder={t("submitSuggestion.contentPlaceholder")}
          value={content}
          onChange={(event) => setContent(event.target.value)}
          data-dialog-initial-focus
        />
        <span className="feedback__counter">{`${message.length}/${MAX_CONTENT_LENGTH}`}</span>
      </Field>
      <Field layout="stacked" label={t("submitSuggestion.contact")} htmlFor={`${id}-contact`}>
        <TextInput
          id={`${id}-contact`}
          maxLength={MAX_CONTACT_LENGTH}
          placeholder={t("submitSuggestion.contactPlaceholder")}
          value={contact}
          onChange={(event) => setContact(event.target.value)}
        />
      </Field>
      {result && (
        <p role="status" className={joinClasses("feedback__result", !result.ok && "is-error")}>
          {describeResult(result)}
        </p>
      )}
    </DialogShell>
  );
}

function describeResult(result: FeedbackResult): string {
  if (!result.ok) {
    const error = errorMessage(result.error) || t("submitSuggestion.unknownError");
    return t("submitSuggestion.submitFailed", { error });
  }
  return result.id ? t("submitSuggestion.submitSuccessWithId", { id: result.id }) : t("submitSuggestion.submitSuccess");
}
