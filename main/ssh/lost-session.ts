const SESSION_UNAVAILABLE_ERROR_NAME = "SessionUnavailableError";

/** For whatever meets a session that is missing, not connected, or lost under way. */
export function sessionUnavailableError(text: string): Error {
  const error = new Error(text);
  error.name = SESSION_UNAVAILABLE_ERROR_NAME;
  return error;
}

const LOST_SESSION_TEXT =
  /^(?:(?:SSH disconnected|SSH worker replaced|worker err|SSH not found)$|SSH status: |worker exit \(code=)/;

/**
 * Tells a lost session apart from every other failure. All of the core asks here; errors that crossed a channel or
 * were wrapped have lost their name, so the text counts too.
 */
export function isSessionUnavailableError(error: unknown): boolean {
  if (error === undefined || error === null) return false;
  const { name, message } = error as { name?: unknown; message?: unknown };
  return name === SESSION_UNAVAILABLE_ERROR_NAME || LOST_SESSION_TEXT.test(String(message ?? error));
}
