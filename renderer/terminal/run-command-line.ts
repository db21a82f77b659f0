import type { Terminal } from "@xterm/xterm";
import { useAppStore } from "../state/app-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { replaceControlCharacters, sendCommandLine } from "./sent-text.ts";
import { terminalInstanceMap } from "./terminal-cache.ts";
import { cursorRow, getLogicalLine, onceLineEnds } from "./terminal-text.ts";
import { syncCwdFromCommand } from "./working-directory.ts";

/** The command line that was sent last to a terminal, until its next line ends. */
const withoutEcho = new WeakMap<Terminal, string>();

export function lineWithoutEcho(sessionId: string): string | undefined {
  const terminal = terminalInstanceMap.get(sessionId);
  return terminal && withoutEcho.get(terminal.widget);
}

/**
 * Sends a command line to the session's shell. Once the terminal has shown it, it enters the history. What a program
 * reads without an echo is a password, and is kept nowhere.
 */
export function runCommandLine(sessionId: string, command: string): void {
  const terminal = terminalInstanceMap.get(sessionId);
  if (terminal) withoutEcho.set(terminal.widget, command);
  void terminal?.output.run(() =>
    onceEchoed(terminal.widget, command, () => {
      const session = useConnectionStore.getState().sessions.get(sessionId);
      const name = session?.connectionName || session?.host || "";
      useAppStore.getState().addCommandHistory(command, sessionId, name);
    }),
  );
  syncCwdFromCommand(sessionId, command);
  sendCommandLine(sessionId, command);
}

/** Of several lines, the first has to be shown. Blanks don't count, because a terminal shows tabs and wraps otherwise. */
function onceEchoed(terminal: Terminal, command: string, act: () => void): void {
  const withoutBlanks = (text: string) => text.replace(/\s+/g, "");
  const [firstLine = ""] = replaceControlCharacters(command)
    .trim()
    .split(/[\r\n]/);
  const echo = withoutBlanks(firstLine);
  const row = cursorRow(terminal);
  const before = withoutBlanks(getLogicalLine(terminal, row));
  const { cursorX } = terminal.buffer.active;
  // A shell may show something at the right edge, such as the time.
  const behind = withoutBlanks(terminal.buffer.active.getLine(row)?.translateToString(true, cursorX) ?? "");
  onceLineEnds(terminal, (line) => {
    withoutEcho.delete(terminal);
    const after = withoutBlanks(line);
    if (after !== before && (after.endsWith(echo) || after.endsWith(echo + behind))) act();
  });
}
