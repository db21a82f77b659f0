import { errorOfKind, kindOf } from "../../bridge/error-kinds.ts";

const SESSION_UNAVAILABLE_ERROR_NAME = "SessionUnavailableError";

/** For whatever meets a session that is missing, not connected, or lost under way. */
export function sessionUnavailableError(text: string, forUser = "连接已断开"): Error {
  const details = { name: SESSION_UNAVAILABLE_ERROR_NAME, sentence: [forUser] };
  return Object.assign(errorOfKind("session-unavailable", text), details);
}

/** Tells a lost session apart from every other failure, even from a command that printed the same words. */
export const isSessionUnavailableError = (error: unknown): boolean => kindOf(error) === "session-unavailable";
