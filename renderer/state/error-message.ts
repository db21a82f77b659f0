import { sentenceOf } from "../../bridge/error-kinds.ts";
import { sayCoreFailure, translateCoreFailure } from "../texts/core-failure.ts";

/** What the bridge puts before the error of a request. Users need not see it. */
const REQUEST = /^Error invoking remote method '[^']*': /;

/** The words of a failure, for a message that names it; empty when it has none. */
export function errorMessage(error: unknown): string {
  const sentence = sentenceOf(error);
  if (sentence) return sayCoreFailure(sentence);
  const message = error instanceof Error ? error.message : typeof error === "string" ? error : "";
  return translateCoreFailure(message.replace(REQUEST, ""));
}

/** The same for a notice that says more: without what a command prints after its first line. */
export const shortErrorMessage = (error: unknown): string => errorMessage(error).trim().split("\n", 1)[0] ?? "";
