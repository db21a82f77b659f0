import { PING_TARGET_HISTORY_KEY } from "../network/ping/target-history.ts";
import { SFTP_COLUMN_STORAGE_KEY } from "../state/file-columns.ts";
import { keepStored } from "../state/kept-storage.ts";
import { logFailure } from "../state/page-log.ts";
import { TRANSFER_HISTORY_STORAGE_KEY } from "../state/transfer-history.ts";

/** What a backup takes from the storage of the page, and under which keys it lies there. */
const UI_PREFERENCE_STORAGE_KEYS = {
  sftpColumns: SFTP_COLUMN_STORAGE_KEY,
  transferHistory: TRANSFER_HISTORY_STORAGE_KEY,
  pingTargetHistory: PING_TARGET_HISTORY_KEY,
  transferRate: "zv.transferRateMBps",
};

type UiPreferenceKey = keyof typeof UI_PREFERENCE_STORAGE_KEYS;
export type UiPreferences = Partial<Record<UiPreferenceKey, unknown>>;
export const UI_PREFERENCE_KEYS = Object.keys(UI_PREFERENCE_STORAGE_KEYS) as UiPreferenceKey[];

export function readUiPreferences(): UiPreferences {
  const preferences: UiPreferences = {};
  for (const key of UI_PREFERENCE_KEYS) {
    const text = readStored(key);
    if (text === null) continue;
    if (key !== "transferRate") preferences[key] = parseIfJson(text);
    else if (text) preferences[key] = text;
  }
  return preferences;
}

/** Returns the number of values that the storage refused. */
export function writeUiPreferences(preferences: UiPreferences): number {
  let failures = 0;
  for (const key of UI_PREFERENCE_KEYS) {
    const value = preferences[key];
    if (value === undefined) continue;
    try {
      keepStored(UI_PREFERENCE_STORAGE_KEYS[key], typeof value === "string" ? value : JSON.stringify(value));
    } catch (error) {
      logFailure("backup", error);
      failures++;
    }
  }
  return failures;
}

function readStored(key: UiPreferenceKey): string | null {
  try {
    return localStorage.getItem(UI_PREFERENCE_STORAGE_KEYS[key]);
  } catch (error) {
    logFailure("backup", error);
    return null;
  }
}

function parseIfJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text; // some values are stored as plain texts
  }
}
