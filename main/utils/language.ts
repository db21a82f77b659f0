import path from "node:path";
import type { AppSettings } from "../../bridge/records/settings.ts";
import { readJsonObject } from "./read-json.ts";

export type Language = AppSettings["language"];

/** For the boxes that come before the settings are open, or in place of a window. */
export const languageIn = (dataDir: string): Language =>
  readJsonObject(path.join(dataDir, "settings.json"))?.language === "en-US" ? "en-US" : "zh-CN";
