import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import type { Installation } from "./types.ts";

const applicationDirectory = path.dirname(import.meta.dirname);

/** The installation's own folder holds the program that the user starts, and the application in a folder below it. */
const installedProgram = path.join(
  applicationDirectory,
  "..",
  process.platform === "win32" ? "Zyravik.cmd" : "zyravik",
);
const isInstalled = path.basename(applicationDirectory) === "app" && existsSync(installedProgram);

export const installation: Installation = {
  isInstalled,
  executablePath: isInstalled ? installedProgram : process.execPath,
  applicationDirectory,
  resourcesDirectory: path.join(applicationDirectory, "resources"),
  version: JSON.parse(readFileSync(path.join(applicationDirectory, "package.json"), "utf8")).version,
};
