import { randomBytes } from "node:crypto";

const TOKEN_LIFETIME_MS = 3_600_000;

const streamTokens = new Map<string, { sessionId: string; expiresAt: number }>();

/** A new token that lets any number of requests read the session's files, until none has come for an hour. */
export function getStreamToken(sessionId: string): string {
  const now = Date.now();
  for (const [token, { expiresAt }] of streamTokens) if (expiresAt < now) streamTokens.delete(token);
  const token = randomBytes(32).toString("hex");
  streamTokens.set(token, { sessionId, expiresAt: now + TOKEN_LIFETIME_MS });
  return token;
}

/** A token that is presented for another session is revoked. */
export function acceptStreamToken(token: string, sessionId: string): boolean {
  const grant = streamTokens.get(token);
  const isValid = grant?.sessionId === sessionId && Date.now() <= grant.expiresAt;
  // A film that plays for hours asks for one piece after the other.
  if (isValid) grant.expiresAt = Date.now() + TOKEN_LIFETIME_MS;
  else streamTokens.delete(token);
  return isValid;
}

export const revokeStreamTokens = (): void => streamTokens.clear();
