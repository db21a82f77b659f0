import { execFileSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statfsSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import { isProcessAlive } from "../processes.ts";

/** If the application was killed, its browser usually ends by itself within this time. */
const END_TIMEOUT_MS = 3000;
/**
 * A new profile takes 3 MB. On a disk with less space, the browser would start and then show an error box of its own.
 */
const MIN_FREE_BYTES = 8 * 1024 * 1024;

/** What is typed into a page stays there: the browser neither offers to save passwords nor remembers form fields. */
const PREFERENCES: Preferences = {
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  extensions: { disabled: true },
  // Otherwise WebRTC connections would bypass the proxy that keeps the browser from reaching other computers.
  webrtc: { ip_handling_policy: "disable_non_proxied_udp" },
};
type Preferences = { [name: string]: Preferences | boolean | number | string };

/**
 * Prepares the profile for a new browser. The caller holds the application's own lock. So a browser that still uses the
 * profile belongs to an application that was killed, and a lock without a browser is a leftover.
 */
export async function prepareProfile(profileDirectory: string, isDark = false): Promise<void> {
  writePreferences(profileDirectory, isDark);
  removeFormerCache(profileDirectory);
  if (process.platform === "win32") return; // there the lock disappears with its browser
  for (const deadline = Date.now() + END_TIMEOUT_MS; ; await setTimeout(20)) {
    const owner = ownerOf(profileDirectory);
    if (owner === null) break;
    if (Date.now() > deadline) process.kill(owner, "SIGKILL");
  }
  // The browser does not start if a leftover lock names another computer, or this one by an earlier name.
  for (const name of ["SingletonLock", "SingletonSocket", "SingletonCookie"]) {
    rmSync(path.join(profileDirectory, name), { force: true });
  }
}

/** Earlier versions stored previews of remote files there. */
function removeFormerCache(profileDirectory: string): void {
  try {
    rmSync(path.join(profileDirectory, "Default", "Cache"), { recursive: true, force: true });
  } catch {
    // Another browser still has it open. The next start tries again.
  }
}

/** Returns the id of the browser process that uses the profile, or null. */
function ownerOf(profileDirectory: string): number | null {
  try {
    // The lock is a link whose target consists of the computer's name, a hyphen and the process id.
    const lock = readlinkSync(path.join(profileDirectory, "SingletonLock"));
    const processId = Number(lock.slice(lock.lastIndexOf("-") + 1));
    return isProcessAlive(processId) && usesProfile(processId, profileDirectory) ? processId : null;
  } catch {
    return null;
  }
}

/** The system may have given the process id of an old lock to another program. */
function usesProfile(processId: number, profileDirectory: string): boolean {
  const command =
    process.platform === "linux"
      ? readFileSync(`/proc/${processId}/cmdline`, "utf8").replaceAll("\0", " ")
      : execFileSync("ps", ["-ww", "-o", "command=", "-p", String(processId)], { encoding: "utf8" });
  return command.includes(`--user-data-dir=${profileDirectory} `);
}

function writePreferences(profileDirectory: string, isDark: boolean) {
  const file = path.join(profileDirectory, "Default", "Preferences");
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  const isNew = !existsSync(file);
  if (isNew) requireSpace(profileDirectory);
  const preferences = isNew ? {} : (readJson(file) as Preferences);
  // The values for a light and a dark colour scheme. A page has its colour until it is drawn.
  const browser = { theme: { color_scheme2: isDark ? 2 : 1 } };
  if (!mergePreferences(preferences, { ...PREFERENCES, browser })) return;
  writeFileSync(`${file}.new`, JSON.stringify(preferences)); // on a full disk the previous file is kept
  renameSync(`${file}.new`, file);
}

function requireSpace(directory: string) {
  const { bavail, bsize } = statfsSync(directory);
  if (bavail * bsize < MIN_FREE_BYTES) throw Object.assign(new Error("The disk is nearly full"), { code: "ENOSPC" });
}

/** Adds the wanted preferences to the existing ones, and returns whether that has changed any. */
function mergePreferences(preferences: Preferences, wanted: Preferences): boolean {
  let hasChanged = false;
  for (const [name, value] of Object.entries(wanted)) {
    const present = preferences[name];
    if (typeof value === "object") {
      const group = typeof present === "object" ? present : {};
      preferences[name] = group;
      hasChanged = mergePreferences(group, value) || hasChanged;
    } else if (present !== value) {
      preferences[name] = value;
      hasChanged = true;
    }
  }
  return hasChanged;
}

/** A damaged file is treated as empty, as the browser does. */
function readJson(file: string): unknown {
  try {
    return Object(JSON.parse(readFileSync(file, "utf8")));
  } catch {
    return {};
  }
}
