import { terminalInstanceMap } from "./terminal-cache.ts";

/**
 * Text that is pasted or sent passes through here, whatever it comes from. A terminal takes control characters for keys:
 * a ^C ends the shell's protection against pasted commands, and what follows it runs at once. So all but tabs and line
 * breaks are replaced by the signs that stand for them.
 */
export function replaceControlCharacters(text: string): string {
  return text.replace(/(?![\t\n\r])\p{Cc}/gu, (character) => {
    const code = character.charCodeAt(0);
    if (code > 0x7f) return "\ufffd";
    return String.fromCharCode(code === 0x7f ? 0x2421 : 0x2400 + code);
  });
}

/** Sends a command with Enter to the session's shell, and scrolls down to where the answer appears. */
export function sendCommandLine(sessionId: string, command: string, keysBefore = ""): void {
  const terminal = terminalInstanceMap.get(sessionId);
  terminal?.noteLine();
  window.zyravik.ssh.write(sessionId, `${keysBefore}${replaceControlCharacters(command)}\r`);
  terminal?.widget.scrollToBottom();
}
