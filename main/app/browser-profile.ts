import { cpSync, existsSync, mkdtempSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { debugLog, messageOf } from "../utils/logs.ts";

/**
 * Returns the directory of the browser's profile. It belongs to the user on this computer, even if the data directory
 * is on a portable drive: the browser could not create its links there, and the browser of another computer may be too
 * old for the profile.
 */
export function findProfile(userDirectory: string, dataDirectory: string): string {
  const profile = path.join(userDirectory, "browser");
  const former = path.join(dataDirectory, "browser");
  if (profile === former || !existsSync(former)) return profile;
  try {
    // Earlier versions kept the profile in the data directory. The data that pages have stored is copied from there.
    const storage = path.join("Default", "Local Storage");
    if (existsSync(profile)) rmSync(former, { recursive: true });
    else cpSync(path.join(former, storage), path.join(profile, storage), { recursive: true });
  } catch (error) {
    debugLog("profile", messageOf(error));
  }
  return profile;
}

/** Creates a profile for a process that runs beside others, because only one browser can use a profile at a time. */
export function createTemporaryProfile(): string {
  const profile = mkdtempSync(path.join(os.tmpdir(), "zyravik-browser-"));
  process.once("exit", () => {
    try {
      rmSync(profile, { recursive: true, force: true });
    } catch {
      // The browser may still be writing to the profile. The system empties its temporary directory later.
    }
  });
  return profile;
}
