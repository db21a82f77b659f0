/** What code tells failures apart by. The text is for the user, and may hold a path or the words of a server. */
export type ErrorKind =
  /** The session is missing, not connected, or was lost under way. */
  | "session-unavailable"
  | "timeout"
  | "not-found"
  | "permission-denied"
  | "unsupported"
  | "too-large"
  | "cancelled"
  | "paused"
  /** A value breaks the rules of its record or channel. */
  | "invalid"
  /** The server itself has refused the login; not a proxy or a jump host, where another password would not help. */
  | "authentication";

export function errorOfKind(kind: ErrorKind | undefined, text: string, options?: ErrorOptions): Error {
  return Object.assign(new Error(text, options), kind && { kind });
}

/** The errors of the system, of abort signals and of schemas, by their code or name. */
const BUILT_IN_KINDS = new Map<unknown, ErrorKind>([
  ["ENOENT", "not-found"],
  ["EACCES", "permission-denied"],
  ["EPERM", "permission-denied"],
  ["ETIMEDOUT", "timeout"],
  ["TimeoutError", "timeout"],
  ["AbortError", "cancelled"],
  ["ValidationError", "invalid"],
]);

/** An error without a kind of its own has that of its cause, so wrapping it loses nothing. */
export function kindOf(error: unknown): ErrorKind | undefined {
  if (typeof error !== "object" || error === null) return undefined;
  const { kind, code, name, cause } = error as { kind?: ErrorKind; code?: unknown; name?: unknown; cause?: unknown };
  return kind ?? BUILT_IN_KINDS.get(code) ?? BUILT_IN_KINDS.get(name) ?? kindOf(cause);
}

/** An error as it travels in a message. */
export interface Failure {
  error: string;
  kind?: ErrorKind;
}

export const errorFrom = ({ error, kind }: Failure): Error => errorOfKind(kind, error);
