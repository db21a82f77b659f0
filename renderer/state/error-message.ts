import { sentenceOf } from "../../bridge/error-kinds.ts";
import { sayCoreFailure, translateCoreFailure } from "../texts/core-failure.ts";

/** How the bridge names the request that failed; the user knows what he asked for. */
const REQUEST = /^Error invoking remote method '[^']*': /;

/** The words of a failure, for a message that names it; empty when it has none. */
export function errorMessage(error: unknown): string {
  const sentence = sentenceOf(error);
  if (sentence) return sayCoreFailure(sentence);
  const message = error instanceof Error ? error.message : typeof error === "string" ? error : "";
  return translateCoreFailure(message.replace(REQUEST, ""));
}
