import os from "node:os";
import path from "node:path";

/** The application's own folder: the one that holds `main`, `bridge` and `renderer`. */
export const APP_ROOT = path.resolve(import.meta.dirname, "../..");

/** An installation keeps the application in `resources/app`; anything else is a development build. */
export const IS_INSTALLED = path.basename(APP_ROOT) === "app" && path.basename(path.dirname(APP_ROOT)) === "resources";

/** The folder that a user sees as the installation, with the program that starts it. */
export const INSTALLATION_DIR = IS_INSTALLED ? path.resolve(APP_ROOT, "../..") : APP_ROOT;
export const RESOURCES_DIR = IS_INSTALLED ? path.dirname(APP_ROOT) : path.join(APP_ROOT, "resources");

/** A variable that serves development; an installed build ignores it. */
export function developmentVariable(name: string): string | undefined {
  return IS_INSTALLED ? undefined : process.env[name] || undefined;
}

function applicationDataRoot(): string {
  if (process.platform === "win32") return process.env.APPDATA ?? path.join(os.homedir(), "AppData", "Roaming");
  if (process.platform === "darwin") return path.join(os.homedir(), "Library", "Application Support");
  return process.env.XDG_CONFIG_HOME || path.join(os.homedir(), ".config");
}

/** This user's folder for the application. */
export const USER_DATA_DIR = path.resolve(
  developmentVariable("ZYRAVIK_DEV_STORE_DIR") ?? path.join(applicationDataRoot(), "Zyravik"),
);
