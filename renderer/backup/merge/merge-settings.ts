import { isRecord, isSame } from "../../../bridge/json.ts";
import { MAX_BOOKMARKS } from "../../../bridge/limits.ts";
import { DEFAULT_SETTINGS } from "../../../bridge/records/default-settings.ts";
import type { AppSettings } from "../../../bridge/records/settings.ts";
import { PING_TARGET_HISTORY_LIMIT } from "../../network/ping/target-history.ts";
import { TRANSFER_HISTORY_LIMIT } from "../../state/transfer-history.ts";
import { UI_PREFERENCE_KEYS, type UiPreferences } from "../ui-preferences.ts";
import type { IdMap, SectionMerge, SectionMergeStats } from "./merge-by-key.ts";

/** The imported values win, except for the window's size and the program's location. */
export function mergeSettings(local: AppSettings, imported: Partial<AppSettings>): SectionMerge<AppSettings> {
  const { window: _window, lastExePath: _path, ...applied } = imported;
  return {
    result: deepMerge(deepMerge(DEFAULT_SETTINGS, local), applied) as AppSettings,
    stats: countChanges(local, applied),
  };
}

/** The settings of a backup, with the local ids of its colour scheme and connections. */
export function withLocalIds(
  imported: Partial<AppSettings>,
  local: AppSettings,
  schemeIds: IdMap,
  connectionIds: IdMap,
): Partial<AppSettings> {
  const mapped = { ...imported };
  const colorSchemeId = schemeIds.get(imported.colorSchemeId ?? "");
  if (colorSchemeId) mapped.colorSchemeId = colorSchemeId;
  if (imported.sftp?.bookmarks) {
    const bookmarks = new Map(Object.entries(local.sftp.bookmarks ?? {}));
    for (const [importedId, paths] of Object.entries(imported.sftp.bookmarks)) {
      const id = connectionIds.get(importedId) ?? importedId;
      bookmarks.set(id, [...new Set((bookmarks.get(id) ?? []).concat(paths))].slice(0, MAX_BOOKMARKS));
    }
    mapped.sftp = { ...imported.sftp, bookmarks: Object.fromEntries(bookmarks) };
  }
  return mapped;
}

/** The imported values win, but the two histories only fill the room that the local ones leave. */
export function mergeUiPreferences(local: UiPreferences, imported: UiPreferences): SectionMerge<UiPreferences> {
  const applied = Object.fromEntries(
    UI_PREFERENCE_KEYS.filter((key) => key in imported).map((key) => [key, imported[key]]),
  );
  const { transferHistory: transfers, pingTargetHistory: targets } = local;
  if (Array.isArray(transfers) && "transferHistory" in applied) {
    const added = newEntries(transfers, applied.transferHistory, (row) => (isRecord(row) ? row.id : row));
    applied.transferHistory = [...added, ...transfers].slice(-TRANSFER_HISTORY_LIMIT);
  }
  if (Array.isArray(targets) && "pingTargetHistory" in applied) {
    const added = newEntries(targets, applied.pingTargetHistory, (target) => target);
    applied.pingTargetHistory = [...targets, ...added].slice(0, PING_TARGET_HISTORY_LIMIT);
  }
  return { result: { ...local, ...applied }, stats: countChanges(local, applied) };
}

function newEntries(local: unknown[], imported: unknown, keyOf: (entry: unknown) => unknown): unknown[] {
  const localKeys = new Set(local.map(keyOf));
  return Array.isArray(imported) ? imported.filter((entry) => !localKeys.has(keyOf(entry))) : [];
}

function countChanges(local: object, applied: object): SectionMergeStats {
  const members = Object.entries(applied);
  const skipped = members.filter(([key, value]) => isSame(value, Reflect.get(local, key))).length;
  return { added: members.length - skipped, skipped };
}

/** Lists are replaced whole. A file may name a member "__proto__", which must reach no object here. */
function deepMerge(base: unknown, overlay: unknown): unknown {
  if (!isRecord(overlay)) return overlay;
  const members = new Map(isRecord(base) ? Object.entries(base) : []);
  for (const [key, value] of Object.entries(overlay)) members.set(key, deepMerge(members.get(key), value));
  members.delete("__proto__");
  return Object.fromEntries(members);
}
