import { readFileSync } from "node:fs";
import { isRecord, type JsonRecord } from "../../bridge/json.ts";

/** Null for a text that holds no JSON object. */
export function parseJsonObject(text: string): JsonRecord | null {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}

/** For small state files, where one that is missing or damaged says nothing. The user's data belongs in a `JsonFile`. */
export function readJsonObject(file: string): JsonRecord | null {
  try {
    return parseJsonObject(readFileSync(file, "utf8"));
  } catch {
    return null;
  }
}
