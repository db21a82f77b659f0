import { fillIn, type Sentence } from "../../bridge/error-kinds.ts";
import { CORE_FAILURES } from "./en-US/core-failures.ts";
import { FOLDER_PHASES } from "./en-US/folder-phases.ts";
import { currentLanguage } from "./index.ts";

const VALUE = "{}";
/** A longer text is a server's own output, which must not keep the patterns busy. */
const MAX_SENTENCE_LENGTH = 1000;

/** A failure of the core in the language in force. One whose words come from elsewhere stays as it is. */
export function sayCoreFailure(sentence: Sentence): string {
  return fillIn(sentence, (text) => (currentLanguage() === "en-US" ? (CORE_FAILURES[text] ?? text) : text));
}

/** Does the same for a failure of which only the text is left. */
export const translateCoreFailure = (message: string): string => translate(message, CORE_FAILURES);

/** Does the same for the phase of a folder transfer. */
export const translateFolderPhase = (phase: string): string => translate(phase, FOLDER_PHASES);

function translate(message: string, sentences: Record<string, string>): string {
  if (currentLanguage() !== "en-US" || message.length > MAX_SENTENCE_LENGTH) return message;
  for (const [chinese, english] of Object.entries(sentences)) {
    if (!/\p{Script=Han}/u.test(chinese)) continue; // Without words of its own, it would fit any text.
    const pattern = new RegExp(`^${chinese.split(VALUE).map(RegExp.escape).join("(.+?)")}$`, "s");
    const values = pattern.exec(message)?.slice(1);
    // A value may be the failure that caused this one.
    if (values) return english.replaceAll(VALUE, () => translateCoreFailure(values.shift() ?? ""));
  }
  return message;
}
