import type { Terminal } from "@xterm/xterm";
import { useAppStore } from "../state/app-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { replaceControlCharacters, sendCommandLine } from "./sent-text.ts";
import { terminalInstanceMap } from "./terminal-cache.ts";
import { cursorRow } from "./terminal-text.ts";

/** How many lines may end before a command that was sent is shown. */
const MAX_LINES_BEFORE_ECHO = 500;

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
  sendCommandLine(sessionId, command);
}

/**
 * Of several lines, the first has to be shown. A line may end before that: some shells draw a long command in steps, and
 * a program that still runs goes on printing. If the line at the cursor ends as it was, the command was read without an
 * echo.
 */
function onceEchoed(terminal: Terminal, command: string, act: () => void): void {
  const [firstLine = ""] = replaceControlCharacters(command)
    .trim()
    .split(/[\r\n]/);
  const echo = comparable(firstLine);
  const { cursorX } = terminal.buffer.active;
  const before = comparable(rowText(terminal, cursorRow(terminal)));
  // A shell may show something at the right edge, such as the time.
  const behind = comparable(rowText(terminal, cursorRow(terminal), cursorX));
  let lineCount = 0;
  const listener = terminal.onLineFeed(() => {
    withoutEcho.delete(terminal);
    lineCount += 1;
    const end = cursorRow(terminal) - 1;
    const isUnchanged = lineCount === 1 && before !== "" && comparable(rowText(terminal, end)) === before;
    const shown = textUpTo(terminal, end, echo.length + behind.length);
    const isEchoed = !isUnchanged && echo !== "" && (shown.endsWith(echo) || shown.endsWith(echo + behind));
    if (isEchoed || isUnchanged || lineCount === MAX_LINES_BEFORE_ECHO) listener.dispose();
    if (isEchoed) act();
  });
}

/** Without blanks, which get lost where a line is wrapped, and without what is shown otherwise in an ASCII locale. */
const comparable = (text: string): string => text.replace(/\\[0-7]{3}|[^!->@-~]/g, "");

const rowText = ({ buffer }: Terminal, row: number, start = 0): string =>
  buffer.active.getLine(row)?.translateToString(true, start) ?? "";

/** At least the last `length` characters. Shells wrap long commands by themselves, so the rows need not be one line. */
function textUpTo(terminal: Terminal, end: number, length: number): string {
  let text = "";
  for (let row = end; row > end - terminal.rows && text.length < length; row -= 1) {
    text = comparable(rowText(terminal, row)) + text;
  }
  return text;
}
