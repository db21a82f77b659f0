import path from "node:path";
import { coreFailure } from "../../../bridge/error-kinds.ts";
import { stagingName } from "../../sftp/staging.ts";
import { lstat, unlink, writeFile } from "../../utils/drive-files.ts";
import { unlessMissing } from "../targets.ts";

const IS_WINDOWS = process.platform === "win32";
const IGNORES_CASE = IS_WINDOWS || process.platform === "darwin";

/** Splits a path into names. The backslash is a separator only on Windows; elsewhere it is an ordinary character. */
export const entryNameParts = (name: string, isWindows = IS_WINDOWS): string[] =>
  name.split(isWindows ? /[\\/]/ : "/").filter((part) => part !== "");

/** Returns the local path for a name from a server or an archive. Fails if the path would be outside the directory. */
export function resolveArchiveEntryPath(directory: string, name: string, isWindows = IS_WINDOWS): string {
  const system = isWindows ? path.win32 : path.posix;
  if (name === "" || name.includes("\0")) throw coreFailure("归档包含无效路径");
  if (system.isAbsolute(name)) throw coreFailure("归档包含绝对路径: {}", { values: [name] });
  const parts = entryNameParts(name, isWindows);
  if (parts.includes("..")) throw coreFailure("归档路径越界: {}", { values: [name] });
  return system.join(system.resolve(directory), ...parts);
}

/** Returns the same key for two absolute paths that are the same file for the local file system. */
export const localPathKey = (localPath: string, ignoresCase = IGNORES_CASE): string =>
  ignoresCase ? localPath.normalize().toLowerCase() : localPath;

/** Whether the directory's file system ignores case. Drives may differ in this from what is usual on the system. */
export async function ignoresCase(directory: string): Promise<boolean> {
  if (IGNORES_CASE) return true;
  const probe = stagingName("case");
  try {
    await writeFile(path.join(directory, probe), "");
  } catch {
    return false; // No file can be created there, so this cannot be tested.
  }
  try {
    return (await unlessMissing(lstat(path.join(directory, probe.toUpperCase())))) !== undefined;
  } finally {
    await unlink(path.join(directory, probe));
  }
}

/** Returns the absolute paths that are the same file as an earlier one. */
export function findPathCollisions(paths: string[], ignoresCase: boolean): string[] {
  const seen = new Set<string>();
  const collisions = new Set<string>();
  for (const path of paths) {
    const key = localPathKey(path, ignoresCase);
    if (seen.has(key)) collisions.add(path);
    seen.add(key);
  }
  return [...collisions];
}
