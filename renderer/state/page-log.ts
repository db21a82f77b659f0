import { useSyncExternalStore } from "react";

export interface DebugLogEntry {
  /** As text only where it is shown: the first such text takes the browser up to 80 ms. */
  time: number;
  source: string;
  message: string;
}

const MAX_ENTRIES = 2000;
/** Well below the length at which the core refuses a line. */
const MAX_FAILURE_LENGTH = 8000;

let entries: readonly DebugLogEntry[] = [];
const listeners = new Set<() => void>();

function replaceEntries(next: readonly DebugLogEntry[]): void {
  entries = next;
  for (const listener of listeners) listener();
}

function asText(value: unknown): string {
  if (typeof value === "string") return value;
  if (value instanceof Error) {
    const text = value.stack?.includes(value.message) ? value.stack : String(value);
    return value.cause === undefined ? text : `${text}\ncaused by ${String(value.cause)}`;
  }
  try {
    return String(JSON.stringify(value));
  } catch {
    return String(value); // it refers to itself, or holds a bigint
  }
}

function addLog(source: string, message: unknown): void {
  const entry = { time: Date.now(), source, message: asText(message) };
  replaceEntries([...entries.slice(1 - MAX_ENTRIES), entry]);
}

/** Logs here and, when its debug log is on, in the core. */
export function logDebug(source: string, ...values: unknown[]): void {
  const message = values.map(asText).join(" ");
  addLog(source, message);
  try {
    window.zyravik.debugLog(`[${source}] ${message}`);
  } catch (error) {
    // A log that fails must not disturb the code that writes to it.
    console.warn("[page-log]", error);
  }
}

/**
 * Writes a failure that the user is not shown to the console and to both debug logs. The `source` is written like
 * "full-screen", as in the core.
 */
export function logFailure(source: string, ...details: unknown[]): void {
  console.warn(`[${source}]`, ...details);
  logDebug(source, describeFailure(details));
}

/**
 * Logs the errors and rejections that no code handles, for as long as the page lives. The browser prints them itself.
 */
export function logUnhandledFailures(): void {
  window.addEventListener("error", ({ error, message }) =>
    logDebug("uncaught-error", describeFailure([error ?? message])),
  );
  window.addEventListener("unhandledrejection", ({ reason }) =>
    logDebug("unhandled-rejection", describeFailure([reason])),
  );
}

const describeFailure = (details: unknown[]): string => details.map(asText).join(" ").slice(0, MAX_FAILURE_LENGTH);

export const clearDebugLogs = (): void => replaceEntries([]);

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** The log, oldest entry first, for a view that is drawn again on every change. */
export const useDebugLogs = (): readonly DebugLogEntry[] => useSyncExternalStore(subscribe, () => entries);
