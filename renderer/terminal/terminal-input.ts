import type { IDisposable, Terminal } from "@xterm/xterm";
import { reconnectSession } from "../sessions/reconnect.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { errorMessage } from "../state/error-message.ts";
import { getLogicalLine } from "./terminal-text.ts";
import { syncCwdFromCommand } from "./working-directory.ts";

/** Sends what the user types to the session's shell; Enter starts an ended session anew. */
export function createTerminalInput(sessionId: string, terminal: Terminal): (text: string) => void {
  let awaitedEcho: IDisposable | undefined;

  /** The command line is whole once the shell answers Enter with a new line: until then its echo may lag behind. */
  function followCommandLine(): void {
    const marker = terminal.registerMarker();
    awaitedEcho?.dispose();
    awaitedEcho = terminal.onLineFeed(() => {
      awaitedEcho?.dispose();
      if (marker.line >= 0) syncCwdFromCommand(sessionId, getLogicalLine(terminal, marker.line));
      marker.dispose();
    });
  }

  const send = (text: string) => {
    const status = useConnectionStore.getState().sessions.get(sessionId)?.status;
    const isEnter = text === "\r" || text === "\n";
    if (status === "connected") {
      if (isEnter) followCommandLine();
      window.zyravik.ssh.write(sessionId, text);
    } else if (isEnter && (status === "disconnected" || status === "error")) {
      reconnectSession(sessionId).catch((error) =>
        useConnectionStore.getState().updateSession(sessionId, { status: "error", error: errorMessage(error) }),
      );
    }
  };
  return (text) => {
    if (!text) return;
    const held = heldInput.get(terminal);
    if (held) held.push(() => send(text));
    else send(text);
  };
}

/** What the user has done to a terminal since something that still has to arrive before it. */
const heldInput = new WeakMap<Terminal, (() => void)[]>();

/** Puts in what is still on its way, and only then what is typed from now on. */
export async function holdInput<Value>(
  terminal: Terminal,
  arriving: Promise<Value>,
  putIn: (value: Value) => void,
): Promise<void> {
  const earlier = heldInput.get(terminal);
  if (earlier) {
    earlier.push(() => void holdInput(terminal, arriving, putIn));
    return;
  }
  const held: (() => void)[] = [];
  heldInput.set(terminal, held);
  const value = await arriving;
  heldInput.delete(terminal);
  putIn(value);
  // One of these may have to wait itself, and the rest with it.
  for (const [index, step] of held.entries()) {
    step();
    const next = heldInput.get(terminal);
    if (!next) continue;
    next.push(...held.slice(index + 1));
    break;
  }
}

/**
 * A key that did something in the window means nothing to the program in the terminal: the Ctrl+4 that shows the fourth
 * tab would end it. Only Ctrl with a letter does both, as shells and full-screen programs can't do without.
 */
export function isTakenByShortcut(event: KeyboardEvent): boolean {
  const isControlCharacter = event.ctrlKey && !event.shiftKey && !event.altKey && /^[a-z]$/i.test(event.key);
  return event.type === "keydown" && event.defaultPrevented && !isControlCharacter;
}

/** Puts a text in as if it had been typed, or as one piece where the program knows pasted text from typed. */
export function pasteIntoTerminal(terminal: Terminal, text: string): void {
  if (!text || !terminal.textarea) return;
  // A program that was told where the paste ends would take what follows an end hidden in the text for typed.
  terminal.paste(terminal.modes.bracketedPasteMode ? text.replaceAll("\x1b", "\u241b") : text);
  terminal.clearSelection();
}
