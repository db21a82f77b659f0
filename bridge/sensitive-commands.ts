/** Commands that carry a secret in their text. They never enter the command history. */
const SENSITIVE_PATTERNS: readonly RegExp[] = [
  /\bmysql\b[^\n]*\s-p\S/i,
  /\bmysqldump\b[^\n]*\s-p\S/i,
  /\bpg_dump\b[^\n]*--password/i,
  /\bredis-cli\b[^\n]*\s-a\s+\S/i,
  /--password(?:=|\s|$)/i,
  /--token(?:=|\s|$)/i,
  /--api-key(?:=|\s|$)/i,
  /\b(?:MYSQL_PWD|PGPASSWORD|REDISCLI_AUTH|AWS_SECRET_ACCESS_KEY|AWS_ACCESS_KEY_ID)\b\s*=/i,
  /\bexport\s+\w*(?:PASS|TOKEN|SECRET|API_KEY|ACCESS_KEY)\w*\s*=/i,
  /\bAuthorization\b\s*:\s*\S/i,
  /\bBearer\b\s+[A-Za-z0-9._-]{8}/,
  /^\s*passwd(?:\s|$)/i,
  /\bsshpass\b[^\n]*\s-p\s*\S/i,
];

export const isSensitiveCommand = (command: string): boolean =>
  SENSITIVE_PATTERNS.some((pattern) => pattern.test(command));
