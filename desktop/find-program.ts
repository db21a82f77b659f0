import { accessSync, constants } from "node:fs";
import path from "node:path";

/** Returns the absolute path of a program on the search path, or null. */
export function findProgram(name: string, environment = process.env): string | null {
  const folders = (environment.PATH ?? "").split(path.delimiter).filter(Boolean);
  return folders.map((folder) => path.join(folder, name)).find(isProgram) ?? null;
}

export function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
