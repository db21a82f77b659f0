import { readFileSync } from "node:fs";
import { isRecord, type JsonRecord } from "../../bridge/json.ts";

/** Parses a JSON object. Returns null if the text is anything else. */
export function parseJsonObject(text: string): JsonRecord | null {
  try {
    const value: unknown = JSON.parse(text.replace(/^\uFEFF/, ""));
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}

/** Reads a small state file. Returns null if it is missing or damaged. Use a `JsonFile` for the user's data. */
export function readJsonObject(file: string): JsonRecord | null {
  try {
    return parseJsonObject(readFileSync(file, "utf8"));
  } catch {
    return null;
  }
}
