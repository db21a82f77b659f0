import { errorOfKind, kindOf } from "../../bridge/error-kinds.ts";

const SESSION_UNAVAILABLE_ERROR_NAME = "SessionUnavailableError";

/** The error for all that fails because a session does not exist, is not connected, or was lost. */
export function sessionUnavailableError(text: string, forUser = "连接已断开"): Error {
  const details = { name: SESSION_UNAVAILABLE_ERROR_NAME, sentence: [forUser] };
  return Object.assign(errorOfKind("session-unavailable", text), details);
}

/** Does not look at the error's text, because a command may have printed the same words. */
export const isSessionUnavailableError = (error: unknown): boolean => kindOf(error) === "session-unavailable";
