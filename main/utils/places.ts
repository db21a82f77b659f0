import path from "node:path";
import { installation } from "../../desktop/installation.ts";
import { userDataDirectory } from "../../desktop/user-directories.ts";

/** Reads an environment variable that is meant for development. Installed builds ignore it. */
export function developmentVariable(name: string): string | undefined {
  return installation.isInstalled ? undefined : process.env[name] || undefined;
}

/** The application's directory for this user's data. */
export const USER_DATA_DIR = path.resolve(developmentVariable("ZYRAVIK_DEV_STORE_DIR") ?? userDataDirectory());
