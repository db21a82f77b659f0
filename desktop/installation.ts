import { existsSync, readFileSync } from "node:fs";
import { findPackageJSON } from "node:module";
import path from "node:path";
import type { Installation } from "./types.ts";

/** Searched for upwards from this file, because the built core lies deeper in the package than the source files. */
const packageFile = findPackageJSON(import.meta.url) as string;
const applicationDirectory = path.dirname(packageFile);

/** In an installation, the application lies in the folder `app`, beside the program that the user starts. */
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
