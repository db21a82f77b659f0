import { useSyncExternalStore } from "react";

export interface DebugLogEntry {
  /** The local time of day. */
  time: string;
  source: string;
  message: string;
}

const MAX_ENTRIES = 2000;

let entries: readonly DebugLogEntry[] = [];
const listeners = new Set<() => void>();

function replaceEntries(next: readonly DebugLogEntry[]): void {
  entries = next;
  for (const listener of listeners) listener();
}

const asText = (value: unknown): string => (typeof value === "string" ? value : String(JSON.stringify(value)));

export function addLog(source: string, message: unknown): void {
  const entry = { time: new Date().toLocaleTimeString(), source, message: asText(message) };
  replaceEntries([...entries.slice(1 - MAX_ENTRIES), entry]);
}

/** Logs here and, when its debug log is on, in the core. */
export function logDebug(source: string, ...values: unknown[]): void {
  const message = values.map(asText).join(" ");
  addLog(source, message);
  try {
    window.zyravik.debugLog(`[${source}] ${message}`);
  } catch (error) {
    // Whoever logs is busy with something more important than the log.
    console.warn("[page log]", error);
  }
}

export const clearDebugLogs = (): void => replaceEntries([]);

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** The log, oldest entry first, for a view that is drawn again on every change. */
export const useDebugLogs = (): readonly DebugLogEntry[] => useSyncExternalStore(subscribe, () => entries);
