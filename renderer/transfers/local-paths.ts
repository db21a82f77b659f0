import { codedNames, readableNames } from "../../bridge/remote-names.ts";

const isWindows = () => window.zyravik.system.getPlatform() === "win32";

const WINDOWS_FORBIDDEN_NAME = /[<>:"|?*]|\.$|^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

/** A server chooses its names: one that is not a plain file name here could lead out of the download folder. */
export function isSafeLocalFileName(name: string, platform = window.zyravik.system.getPlatform()): boolean {
  if (["", ".", ".."].includes(name) || name !== name.trim()) return false;
  if ([...name].some((character) => character < " " || "\x7f/\\".includes(character))) return false;
  return platform !== "win32" || !WINDOWS_FORBIDDEN_NAME.test(name);
}

export const joinLocalPath = (directory: string, ...names: string[]): string =>
  [directory.replace(isWindows() ? /[\\/]+$/ : /\/+$/, ""), ...names].join(isWindows() ? "\\" : "/");

/** The longest name that a disk can hold, in bytes. */
const MAX_NAME_LENGTH = 255;

/** Makes a name unique. One that would become too long loses its beginning, because its end tells the file's type. */
export function nameWithId(id: string, name: string): string {
  let kept = name;
  while (new TextEncoder().encode(`${id}-${kept}`).length > MAX_NAME_LENGTH) kept = kept.slice(1);
  return `${id}-${kept}`.toWellFormed();
}

export const localBasename = (path: string): string =>
  path.split(isWindows() ? /[\\/]/ : "/").findLast(Boolean) ?? "file";

export const localParent = (path: string): string => path.slice(0, path.lastIndexOf(localBasename(path)) - 1);

/** Returns the same text for two local names or paths that mean one file. */
export const localFileKey = (path: string): string =>
  ["win32", "darwin"].includes(window.zyravik.system.getPlatform()) ? path.toLowerCase() : path;

/** The names that remote entries get in one folder here. Those that are not UTF-8 may read like others. */
export function localNamesFor(names: readonly string[]): string[] {
  const readable = names.map(readableNames);
  return findDuplicateDownloadNames(readable).length === 0 ? readable : names.map(codedNames);
}

/** The names that would meet in one folder, each once. */
export function findDuplicateDownloadNames(names: readonly string[]): string[] {
  const sameNames = Map.groupBy(names, localFileKey);
  return [...sameNames.values()].flatMap(([, second]) => second ?? []);
}
