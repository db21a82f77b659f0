import { randomBytes } from "node:crypto";

const TOKEN_LIFETIME_MS = 3_600_000;

const streamTokens = new Map<string, { sessionId: string; expiresAt: number }>();

/** Creates a token that allows reading the session's files. It expires after an hour without requests. */
export function getStreamToken(sessionId: string): string {
  const now = Date.now();
  for (const [token, { expiresAt }] of streamTokens) if (expiresAt < now) streamTokens.delete(token);
  const token = randomBytes(32).toString("hex");
  streamTokens.set(token, { sessionId, expiresAt: now + TOKEN_LIFETIME_MS });
  return token;
}

/** Checks a token. If it is used for a different session, it is revoked. */
export function acceptStreamToken(token: string, sessionId: string): boolean {
  const grant = streamTokens.get(token);
  const isValid = grant?.sessionId === sessionId && Date.now() <= grant.expiresAt;
  // Each request extends the lifetime, because a long video is requested in many parts while it plays.
  if (isValid) grant.expiresAt = Date.now() + TOKEN_LIFETIME_MS;
  else streamTokens.delete(token);
  return isValid;
}

export const revokeStreamTokens = (): void => streamTokens.clear();
