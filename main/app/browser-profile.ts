import { cpSync, existsSync, mkdtempSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { debugLog, messageOf } from "../utils/logs.ts";

/**
 * The profile lies in this user's folder on this computer, whatever data directory is used: on a stick the browser could
 * not make its links, and another computer's browser may be an older one.
 */
export function findProfile(userDirectory: string, dataDirectory: string): string {
  const profile = path.join(userDirectory, "browser");
  const former = path.join(dataDirectory, "browser");
  if (profile === former || !existsSync(former)) return profile;
  try {
    // Earlier versions had it in the data directory. What the pages have stored there comes along.
    const storage = path.join("Default", "Local Storage");
    if (existsSync(profile)) rmSync(former, { recursive: true });
    else cpSync(path.join(former, storage), path.join(profile, storage), { recursive: true });
  } catch (error) {
    debugLog("profile", messageOf(error));
  }
  return profile;
}

/** The browser's profile belongs to one process at a time. */
export function createTemporaryProfile(): string {
  const profile = mkdtempSync(path.join(os.tmpdir(), "zyravik-browser-"));
  process.once("exit", () => {
    try {
      rmSync(profile, { recursive: true, force: true });
    } catch {
      // A browser that is still ending writes there; the system empties its temporary directory itself.
    }
  });
  return profile;
}
