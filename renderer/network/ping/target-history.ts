/*
 * Keeps the pinged hosts in local storage as suggestions. Remembering reads the stored list first,
 * so the storage stays the one source.
 */
import { keepStored } from "../../state/kept-storage.ts";
import { logFailure } from "../../state/page-log.ts";

export const PING_TARGET_HISTORY_KEY = "zyravik.pingTargetHistory.v1";
export const PING_TARGET_HISTORY_LIMIT = 20;

/** Newest first. */
export function loadPingTargetHistory(): string[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(PING_TARGET_HISTORY_KEY) ?? "[]");
    return Array.isArray(stored) ? [...new Set(stored.filter((target) => typeof target === "string"))] : [];
  } catch {
    return []; // only suggestions are lost
  }
}

/** Gives the history with the target at its top. */
export function rememberPingTarget(target: string): string[] {
  // A set keeps the first of two equal entries, so a repeated target moves up: b before a, b gives
  // b, a.
  const history = [...new Set([target, ...loadPingTargetHistory()])].slice(0, PING_TARGET_HISTORY_LIMIT);
  try {
    keepStored(PING_TARGET_HISTORY_KEY, JSON.stringify(history));
  } catch (error) {
    logFailure("ping-history", error);
  }
  // Returned even if it could not be stored, so the open dialog still suggests it.
  return history;
}
