/**
 * A text as one word of a POSIX shell, whatever is in it. Backslashes stand outside the quotes too: an account's shell
 * may be fish, where one inside them escapes the closing quote and lets the rest of a name run as a command.
 */
export function shellQuote(text: string): string {
  return `'${text.replace(/['\\]/g, "'\\$&'")}'`;
}

/** GNU tar ends with 1 when files have changed while it read them, as logs do. For others that is a failure. */
export const IS_ONLY_CHANGED = "{ code=$?; [ $code = 1 ] && tar --version | grep -q GNU || exit $code; }";
