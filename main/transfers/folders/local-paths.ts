import path from "node:path";
import { coreFailure } from "../../../bridge/error-kinds.ts";
import { readableNames } from "../../../bridge/remote-names.ts";

const IS_WINDOWS = process.platform === "win32";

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
  return system.join(system.resolve(directory), ...parts.map(readableNames));
}
