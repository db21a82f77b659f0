import { existsSync, readFileSync } from "node:fs";
import { findPackageJSON } from "node:module";
import path from "node:path";
import type { Installation } from "./types.ts";

/** The built core lies deeper in it than the sources do. */
const packageFile = findPackageJSON(import.meta.url) as string;
const applicationDirectory = path.dirname(packageFile);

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
  version: JSON.parse(readFileSync(packageFile, "utf8")).version,
};
