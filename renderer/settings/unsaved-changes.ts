import type { Confirm } from "../kit/question/confirm.ts";
import { type PlainTextKey, t } from "../texts/index.ts";
import { restorePreview, useDraftStore } from "./draft-store.ts";
import { saveDraft } from "./save-draft.ts";

type QuestionTexts = Record<"title" | "message" | "discard" | "save", PlainTextKey>;

export const BEFORE_CLOSING: QuestionTexts = {
  title: "settingsExt.discardUnsavedTitle",
  message: "settingsExt.discardUnsavedMessage",
  discard: "settingsExt.discardUnsavedDiscard",
  save: "settingsExt.discardUnsavedSave",
};

export const BEFORE_BACKUP: QuestionTexts = {
  title: "backupRestore.unsavedTitle",
  message: "backupRestore.unsavedMessage",
  discard: "backupRestore.discardAndSwitch",
  save: "backupRestore.saveAndSwitch",
};

/** Asks what becomes of a changed draft. Returns true once it is saved or discarded. */
export async function settleDraft(confirm: Confirm, texts: QuestionTexts): Promise<boolean> {
  // While a shortcut is being recorded, it would receive the keys that answer the question.
  useDraftStore.setState({ recordingId: null });
  const answer = await confirm({
    title: t(texts.title),
    message: t(texts.message),
    buttons: [
      { text: t("backupRestore.keepEditing"), value: "keep", type: "secondary" },
      { text: t(texts.discard), value: "discard", type: "danger" },
      { text: t(texts.save), value: "save", type: "primary" },
    ],
  });
  if (answer === "save") return saveDraft();
  if (answer === "discard") restorePreview();
  return answer === "discard";
}
