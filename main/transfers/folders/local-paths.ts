import path from "node:path";
import { coreFailure } from "../../../bridge/error-kinds.ts";
import { stagingName } from "../../sftp/staging.ts";
import { lstat, unlink, writeFile } from "../../utils/drive-files.ts";
import { unlessMissing } from "../targets.ts";

const IS_WINDOWS = process.platform === "win32";
const IGNORES_CASE = IS_WINDOWS || process.platform === "darwin";

/** Only on Windows does a backslash part names; elsewhere it is a character like any other. */
export const entryNameParts = (name: string, isWindows = IS_WINDOWS): string[] =>
  name.split(isWindows ? /[\\/]/ : "/").filter((part) => part !== "");

/** Where a name that a server or an archive sent goes below a directory. No name leads outside of it. */
export function resolveArchiveEntryPath(directory: string, name: string, isWindows = IS_WINDOWS): string {
  const system = isWindows ? path.win32 : path.posix;
  if (name === "" || name.includes("\0")) throw coreFailure("归档包含无效路径");
  if (system.isAbsolute(name)) throw coreFailure("归档包含绝对路径: {}", { values: [name] });
  const parts = entryNameParts(name, isWindows);
  if (parts.includes("..")) throw coreFailure("归档路径越界: {}", { values: [name] });
  return system.join(system.resolve(directory), ...parts);
}

/** Equal for two absolute paths that the local file system takes for the same. */
export const localPathKey = (localPath: string, ignoresCase = IGNORES_CASE): string =>
  ignoresCase ? localPath.normalize().toLowerCase() : localPath;

/** Whether names in the directory that differ only in case are the same. A drive may differ from the system's own. */
export async function ignoresCase(directory: string): Promise<boolean> {
  if (IGNORES_CASE) return true;
  const probe = stagingName("case");
  try {
    await writeFile(path.join(directory, probe), "");
  } catch {
    return false; // Nothing can be written there, or only into folders that exist.
  }
  try {
    return (await unlessMissing(lstat(path.join(directory, probe.toUpperCase())))) !== undefined;
  } finally {
    await unlink(path.join(directory, probe));
  }
}

/** The absolute paths that name one that came before them. */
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
