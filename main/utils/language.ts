import path from "node:path";
import type { AppSettings } from "../../bridge/records/settings.ts";
import { readJsonObject } from "./read-json.ts";

export type Language = AppSettings["language"];

/** For dialogs that are shown before the settings have been loaded, or when no window can be opened. */
export const languageIn = (dataDir: string): Language =>
  readJsonObject(path.join(dataDir, "settings.json"))?.language === "en-US" ? "en-US" : "zh-CN";
