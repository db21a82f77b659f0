import path from "node:path";
import type { AppSettings } from "../../bridge/records/settings.ts";
import { readJsonObject } from "./read-json.ts";

export type Language = AppSettings["language"];

/** For dialogs that are shown before the settings have been loaded, or when no window can be opened. */
export const languageIn = (dataDir: string): Language => languagesIn(dataDir)[0] ?? "zh-CN";

/** The user's language or, before there are any settings, both. */
export function languagesIn(dataDir: string): Language[] {
  const settings = readJsonObject(path.join(dataDir, "settings.json"));
  if (!settings) return ["zh-CN", "en-US"];
  return [settings.language === "en-US" ? "en-US" : "zh-CN"];
}
