import type { StateCreator } from "zustand";
import { MAX_HISTORY_COMMAND_LENGTH } from "../../bridge/limits.ts";
import type { CommandHistoryEntry } from "../../bridge/records/command-history.ts";
import { isSensitiveCommand } from "../../bridge/sensitive-commands.ts";
import type { AppState } from "./app-store.ts";
import { onLeaving } from "./before-leaving.ts";
import { logFailure } from "./page-log.ts";

export const MAX_COMMAND_HISTORY = 200;
const APPEND_DELAY_MS = 300;

export interface CommandHistorySlice {
  /** Of all sessions, oldest first. */
  commandHistory: CommandHistoryEntry[];
  /** Commands that carry a secret, and very long ones, are not kept. */
  addCommandHistory(command: string, sessionId: string, sessionName: string): void;
  removeCommandHistory(command: string): void;
  clearCommandHistory(): void;
  loadCommandHistory(): Promise<void>;
}

/** What makes two entries the same: the command and its session. */
export const commandHistoryKey = ({ cmd, sessionId }: Pick<CommandHistoryEntry, "cmd" | "sessionId">): string =>
  `${cmd}\0${sessionId}`;

export const commandHistorySlice: StateCreator<AppState, [], [], CommandHistorySlice> = (set, get) => ({
  commandHistory: [],
  addCommandHistory: (command, sessionId, sessionName) => {
    const cmd = command.trim();
    // The core refuses a whole batch that holds a longer command.
    if (!cmd || cmd.length > MAX_HISTORY_COMMAND_LENGTH || isSensitiveCommand(cmd)) return;
    const entry = { cmd, sessionId, sessionName, time: Date.now() };
    const others = get().commandHistory.filter((listed) => commandHistoryKey(listed) !== commandHistoryKey(entry));
    set({ commandHistory: [...others, entry].slice(-MAX_COMMAND_HISTORY) });
    scheduleCommandHistoryAppend(entry);
  },
  removeCommandHistory: (command) => {
    waitingAppends = waitingAppends.filter(({ cmd }) => cmd !== command);
    set({ commandHistory: get().commandHistory.filter(({ cmd }) => cmd !== command) });
    window.zyravik.store.removeCommandHistory(command).catch(logHistoryFailure);
  },
  clearCommandHistory: () => {
    waitingAppends = [];
    clearTimeout(appendTimer);
    set({ commandHistory: [] });
    window.zyravik.store.clearCommandHistory().catch(logHistoryFailure);
  },
  loadCommandHistory: async () => {
    try {
      const entries = await window.zyravik.store.getCommandHistory();
      set({ commandHistory: entries.slice(-MAX_COMMAND_HISTORY) });
    } catch (error) {
      logHistoryFailure(error);
    }
  },
});

let waitingAppends: CommandHistoryEntry[] = [];
let appendTimer: ReturnType<typeof setTimeout> | undefined;

/** Sends the entry to the core with others that follow within 300 ms. */
function scheduleCommandHistoryAppend(entry: CommandHistoryEntry): void {
  waitingAppends.push(entry);
  clearTimeout(appendTimer);
  appendTimer = setTimeout(flushCommandHistory, APPEND_DELAY_MS);
}

async function flushCommandHistory(): Promise<void> {
  clearTimeout(appendTimer);
  if (waitingAppends.length === 0) return;
  const entries = waitingAppends;
  waitingAppends = [];
  await window.zyravik.store.appendCommandHistory(entries).catch(logHistoryFailure);
}
onLeaving(flushCommandHistory);

const logHistoryFailure = (error: unknown): void => logFailure("command-history", error);
