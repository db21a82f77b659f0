import { isRecord, isSame } from "../../../bridge/json.ts";
import { MAX_BOOKMARKS } from "../../../bridge/limits.ts";
import { DEFAULT_SETTINGS } from "../../../bridge/records/default-settings.ts";
import type { AppSettings } from "../../../bridge/records/settings.ts";
import { UI_PREFERENCE_KEYS, type UiPreferences } from "../ui-preferences.ts";
import type { IdMap, SectionMerge, SectionMergeStats } from "./merge-by-key.ts";

/** The imported values hold, apart from the window's size and the program's place. */
export function mergeSettings(local: AppSettings, imported: Partial<AppSettings>): SectionMerge<AppSettings> {
  const { window: _window, lastExePath: _path, ...applied } = imported;
  return {
    result: deepMerge(deepMerge(DEFAULT_SETTINGS, local), applied) as AppSettings,
    stats: countChanges(local, applied),
  };
}

/** The settings of a backup, naming its scheme and its connections by the ids that these have here. */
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

export function mergeUiPreferences(local: UiPreferences, imported: UiPreferences): SectionMerge<UiPreferences> {
  const applied = Object.fromEntries(
    UI_PREFERENCE_KEYS.filter((key) => key in imported).map((key) => [key, imported[key]]),
  );
  return { result: { ...local, ...applied }, stats: countChanges(local, applied) };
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
