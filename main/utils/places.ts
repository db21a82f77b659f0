import path from "node:path";
import { installation } from "../../desktop/installation.ts";
import { userDataDirectory } from "../../desktop/system.ts";

/** A variable that serves development; an installed build ignores it. */
export function developmentVariable(name: string): string | undefined {
  return installation.isInstalled ? undefined : process.env[name] || undefined;
}

/** This user's folder for the application. */
export const USER_DATA_DIR = path.resolve(developmentVariable("ZYRAVIK_DEV_STORE_DIR") ?? userDataDirectory());
