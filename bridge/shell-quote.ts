/**
 * A text as one word of a POSIX shell, whatever is in it. Backslashes stand outside the quotes too: an account's shell
 * may be fish, where one inside them escapes the closing quote and lets the rest of a name run as a command.
 */
export function shellQuote(text: string): string {
  return `'${text.replace(/['\\]/g, "'\\$&'")}'`;
}

/**
 * The command that has a server run a script with sh, whatever the account's own shell is: zsh, for one, does not split
 * a variable into words. With `exec` the script's parent stays the SSH server's process.
 */
export function posixShellCommand(script: string): string {
  return `exec sh -c ${shellQuote(script)}`;
}
