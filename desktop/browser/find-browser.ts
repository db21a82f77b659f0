import os from "node:os";
import path from "node:path";
import { findProgram, isProgram } from "../find-program.ts";

/**
 * Browsers of the Chromium family, the preferred ones first: names on the search path, or absolute paths that may begin
 * with an environment variable.
 */
const BROWSERS: Partial<Record<NodeJS.Platform, string[]>> = {
  win32: ["ProgramFiles(x86)", "ProgramFiles", "LOCALAPPDATA"].flatMap((root) => [
    `%${root}%/Microsoft/Edge/Application/msedge.exe`,
    `%${root}%/Google/Chrome/Application/chrome.exe`,
    `%${root}%/Chromium/Application/chrome.exe`,
  ]),
  darwin: ["", "%HOME%"].flatMap((root) => [
    `${root}/Applications/Google Chrome.app/Contents/MacOS/Google Chrome`,
    `${root}/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge`,
    `${root}/Applications/Chromium.app/Contents/MacOS/Chromium`,
  ]),
  linux: [
    "chromium",
    "google-chrome-stable",
    "google-chrome",
    "microsoft-edge-stable",
    "microsoft-edge",
    "chromium-browser",
  ],
};

export function findBrowser(platform = process.platform, environment = process.env): string | null {
  const found = (BROWSERS[platform] ?? BROWSERS.linux ?? []).flatMap((entry) => {
    const known = entry.replace(/%(.+?)%/, (_, name) => environment[name] ?? "");
    if (!path.isAbsolute(known)) return findProgram(known, environment) ?? [];
    return isProgram(known) ? known : [];
  });
  return found.find((program) => !snapOf(program)) ?? found[0] ?? null;
}

/** The name of the snap that a browser comes from, as Chromium does on Ubuntu. */
const snapOf = (browserPath: string): string | undefined => /\/snap\/bin\/([^/]+)$/.exec(browserPath)?.[1];

/** A browser from a snap may not write to hidden directories in the user's home, but to one that the snap has there. */
export function usableProfile(browserPath: string, profileDirectory: string): string {
  const snap = snapOf(browserPath);
  return snap ? path.join(os.homedir(), "snap", snap, "common", profileDirectory) : profileDirectory;
}
