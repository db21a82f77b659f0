import type { ConfirmOptions } from "../../kit/question/use-confirm.tsx";
import { askPasteConflict } from "../../transfers/questions.ts";

interface PanelQuestions {
  confirm(options: ConfirmOptions): Promise<boolean>;
  prompt(label: string): Promise<string | null>;
}

const UNANSWERED: PanelQuestions = {
  confirm: async () => false,
  prompt: async () => null,
};

/**
 * How an operation asks the user. The panel asks what comes before an operation, and while it is not there, that counts
 * as cancelled. A paste may ask when the user has long gone to another tab.
 */
export const ask = { ...UNANSWERED, pasteConflict: askPasteConflict };

/** The function returned withdraws them. */
export function provideQuestions(questions: Partial<typeof ask>): () => void {
  Object.assign(ask, questions);
  return () => void Object.assign(ask, UNANSWERED);
}
