import type { SearchAddon } from "@xterm/addon-search";
import type { Terminal } from "@xterm/xterm";
import { onSessionReleased } from "../state/session-lifecycle.ts";
import { dropWaitingOutput } from "./output.ts";
import { captureTerminalSnapshot } from "./terminal-text.ts";
import { clearTerminalCwd } from "./working-directory.ts";
import type { TerminalWriteScheduler } from "./write-scheduler.ts";

const TERMINAL_CACHE_MAX_CHARS = 200_000;

export interface TerminalInstance {
  widget: Terminal;
  search: SearchAddon;
  output: TerminalWriteScheduler;
}

/** The terminals of this window, by session id. */
export const terminalInstanceMap = new Map<string, TerminalInstance>();

/** The text that the next terminal of a session starts with, by session id. */
const terminalSnapshotMap = new Map<string, string>();

export function primeTerminalSnapshot(sessionId: string, text: string): void {
  if (text) terminalSnapshotMap.set(sessionId, text.slice(-TERMINAL_CACHE_MAX_CHARS));
}

export function takeTerminalSnapshot(sessionId: string): string {
  const text = terminalSnapshotMap.get(sessionId) ?? "";
  terminalSnapshotMap.delete(sessionId);
  return text;
}

/** The text of a session's terminal, with everything that has arrived for it so far. */
export async function captureTerminalForTransfer(sessionId: string): Promise<string> {
  const terminal = terminalInstanceMap.get(sessionId);
  let text = "";
  await terminal?.output.run(() => {
    text = captureTerminalSnapshot(terminal.widget);
  });
  return text || (terminalSnapshotMap.get(sessionId) ?? "");
}

/** Forgets what this window keeps of a session beside its open terminal. */
export function clearTerminalCache(sessionId: string): void {
  terminalSnapshotMap.delete(sessionId);
  dropWaitingOutput(sessionId);
  clearTerminalCwd(sessionId);
}

onSessionReleased(clearTerminalCache);
