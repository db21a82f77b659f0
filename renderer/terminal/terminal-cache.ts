import type { SearchAddon } from "@xterm/addon-search";
import type { Terminal } from "@xterm/xterm";
import { useConnectionStore } from "../state/connection-store.ts";
import { onSessionReleased } from "../state/session-lifecycle.ts";
import { sessionInFront } from "../state/tabs.ts";
import { dropWaitingOutput, readWaitingOutput } from "./output.ts";
import { clearTerminalCwd } from "./working-directory.ts";
import type { TerminalWriteScheduler } from "./write-scheduler.ts";

/** Output that brings a new terminal of this size into the state of another. */
export interface TerminalSnapshot {
  text: string;
  size?: { cols: number; rows: number };
  /** The text is only what the session has printed last: the terminal's former page has crashed. */
  isRecentOutput?: boolean;
}

export interface TerminalInstance {
  widget: Terminal;
  search: SearchAddon;
  output: TerminalWriteScheduler;
  /** With everything that has arrived for the terminal so far. */
  capture(): Promise<TerminalSnapshot>;
  /** Call this before a line is sent to the shell, which it may lead to another directory. */
  noteLine(): void;
  /** Gives the remote shell this terminal's size again, after another window has changed it. */
  reportSize(): void;
  /** Follows the pane's size at once. */
  fitNow(): void;
}

/** The terminals of this window, by session id. */
export const terminalInstanceMap = new Map<string, TerminalInstance>();

/** Lets the user type in the terminal in front. False when there is none. */
export function focusTerminalInFront(): boolean {
  const terminal = terminalInstanceMap.get(sessionInFront(useConnectionStore.getState()) ?? "");
  terminal?.widget.focus();
  return terminal !== undefined;
}

/** What the next terminal of a session starts with, by session id. */
const terminalSnapshotMap = new Map<string, TerminalSnapshot>();

export function primeTerminalSnapshot(sessionId: string, snapshot: TerminalSnapshot): void {
  // Recent output may be empty, such as after a login that failed. The terminal still has to say how the session is.
  if (snapshot.text || snapshot.isRecentOutput) terminalSnapshotMap.set(sessionId, snapshot);
}

export function takeTerminalSnapshot(sessionId: string): TerminalSnapshot | undefined {
  const snapshot = terminalSnapshotMap.get(sessionId);
  terminalSnapshotMap.delete(sessionId);
  return snapshot;
}

export async function captureTerminalForTransfer(sessionId: string): Promise<TerminalSnapshot> {
  const terminal = terminalInstanceMap.get(sessionId);
  const snapshot = (await terminal?.capture()) ?? terminalSnapshotMap.get(sessionId) ?? { text: "" };
  return { ...snapshot, text: snapshot.text + readWaitingOutput(sessionId) };
}

/** Forgets what this window keeps of a session beside its open terminal. */
function clearTerminalCache(sessionId: string): void {
  terminalSnapshotMap.delete(sessionId);
  dropWaitingOutput(sessionId);
  clearTerminalCwd(sessionId);
}

onSessionReleased(clearTerminalCache);
