import type { ConfirmOptions } from "../../kit/question/use-confirm.tsx";

export type PasteConflictAction = "overwrite" | "rename" | "skip" | "cancel";

export interface PasteConflictAnswer {
  action: PasteConflictAction;
  appliesToAll: boolean;
}

export interface PasteConflict {
  name: string;
  /** With a replaced folder goes everything in it. */
  isFolder: boolean;
}

interface Questions {
  confirm(options: ConfirmOptions): Promise<boolean>;
  prompt(label: string): Promise<string | null>;
  pasteConflict(conflict: PasteConflict): Promise<PasteConflictAnswer>;
}

export const PASTE_CANCELLED: PasteConflictAnswer = { action: "cancel", appliesToAll: false };

const UNANSWERED: Questions = {
  confirm: async () => false,
  prompt: async () => null,
  pasteConflict: async () => PASTE_CANCELLED,
};

/** How an operation asks the user. While the panel is not there to show a question, it counts as cancelled. */
export const ask: Questions = { ...UNANSWERED };

/** The function returned withdraws them. */
export function provideQuestions(questions: Questions): () => void {
  Object.assign(ask, questions);
  return () => void Object.assign(ask, UNANSWERED);
}
