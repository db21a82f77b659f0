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
  for (const entry of BROWSERS[platform] ?? BROWSERS.linux ?? []) {
    const known = entry.replace(/%(.+?)%/, (_, name) => environment[name] ?? "");
    const found = path.isAbsolute(known) ? (isProgram(known) ? known : null) : findProgram(known, environment);
    if (found) return found;
  }
  return null;
}
