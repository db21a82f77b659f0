/*
 * The one place where files on this computer that the program did not make are replaced or deleted.
 * `scripts/check-file-changes.ts` refuses such calls elsewhere. What the user may have edited goes to the trash instead.
 */
import { closeSync, linkSync, lstatSync, openSync, renameSync, type Stats, unlinkSync } from "node:fs";
import { link, open, rename, rmdir, unlink } from "node:fs/promises";
import { coreFailure, kindOf, textForUser } from "../../bridge/error-kinds.ts";
import type { FileVersion, SeenTarget } from "../../bridge/records/transfers.ts";
import { trashItem } from "../../desktop/system-files.ts";
import { chmod, chown, lstat, onDrive } from "./drive-files.ts";
import { modeAfterReplacing } from "./file-modes.ts";
import { copyAttributes } from "./local-attributes.ts";
import { moveOver } from "./replace-file.ts";
import { unlessMissing } from "./unless-missing.ts";

export const versionOf = ({ size, mtimeMs }: Pick<Stats, "size" | "mtimeMs">): FileVersion => ({
  size,
  mtime: mtimeMs / 1000,
});

/** Returns what lies at the path, and null if that is nothing. Does not follow a link. */
export async function lookAt(path: string): Promise<FileVersion | null> {
  const found = await unlessMissing(lstat(path));
  return found ? versionOf(found) : null;
}

/**
 * Gives a finished staging file the name of its destination. `seen` is what lay there when the user decided: if that was
 * nothing, a file that is there now is not replaced, and this fails as "target-changed". A file that is no longer as he
 * has seen it is replaced, but stays beside the new one, and this returns a sentence for him. `undefined` stands for
 * whatever is there.
 *
 * The new file takes over the owner of the old one, and who may do what with it. `hasAttributes` is what
 * `mayHaveAttributes` says about a folder that the file is in.
 */
export async function placeFile(
  staging: string,
  destination: string,
  seen: SeenTarget | undefined,
  hasAttributes = true,
): Promise<string | undefined> {
  const replaced = seen === null ? undefined : await checkTarget(destination);
  if (!replaced) {
    await placeNewFile(staging, destination);
    return undefined;
  }
  try {
    await takeOver(staging, destination, replaced, hasAttributes);
    // That took long enough for somebody to save the old file.
    const last = await lookAt(destination);
    const agreed = seen ?? versionOf(replaced);
    const hasChanged = last && (last.size !== agreed.size || last.mtime !== agreed.mtime);
    const kept = hasChanged ? await onDrive("write", keepBeside)(destination) : undefined;
    await onDrive("write", moveOver)(staging, destination);
    return kept && textForUser(coreFailure("被替换的文件在此期间有变化，原内容保留在: {}", { values: [kept] }));
  } catch (error) {
    throw Object.assign(error as Error, { path: destination }); // the user does not know the staging file
  }
}

/** Gives a file a second name beside it, or another name where the disk has no links. Returns that name. */
const keepBeside = (file: string): Promise<string> => toFreeName(`${file}.old`, (name) => linkOrRename(file, name));

/** Gives a finished file a free name beside its destination, which is taken. Returns that name. */
export const placeBeside = (staging: string, destination: string): Promise<string> =>
  toFreeName(`${destination}.new`, (name) => placeNewFile(staging, name));

/** Does the same for a folder. */
export const placeFolderBeside = (staging: string, destination: string): Promise<string> =>
  toFreeName(`${destination}.new`, (name) => placeFolder(staging, name, false));

async function toFreeName(wanted: string, place: (name: string) => Promise<unknown>): Promise<string> {
  for (let count = 1; ; count++) {
    const name = count > 1 ? `${wanted}${count}` : wanted;
    try {
      await place(name);
      return name;
    } catch (error) {
      if (!isTaken(error) && kindOf(error) !== "target-changed") throw error;
    }
  }
}

async function takeOver(staging: string, destination: string, replaced: Stats, hasAttributes: boolean): Promise<void> {
  const staged = await lstat(staging);
  const hasOtherOwner = process.platform !== "win32" && (staged.uid !== replaced.uid || staged.gid !== replaced.gid);
  // The owner is changed first, because that clears the setuid and setgid bits.
  if (hasOtherOwner) await chown(staging, replaced.uid, replaced.gid);
  if (hasAttributes) await copyAttributes(destination, staging);
  const mode = modeAfterReplacing(replaced.mode, staged.mode);
  if (hasOtherOwner || [staged, replaced].some((file) => (file.mode & 0o7777) !== mode)) await chmod(staging, mode);
}

/** Returns the file at the path, if there is one. Fails if a file cannot take the place of what is there. */
export async function checkTarget(path: string): Promise<Stats | undefined> {
  const found = await unlessMissing(lstat(path));
  if (found && !found.isFile()) throw refusalOf(path, found);
  return found;
}

function refusalOf(path: string, found: Stats): Error {
  if (found.isDirectory()) return coreFailure("拒绝用文件替换本机文件夹: {}", { values: [path] });
  if (found.isSymbolicLink()) return coreFailure("拒绝用文件替换本机符号链接: {}", { values: [path] });
  if (!found.isFile()) return coreFailure("拒绝替换符号链接或特殊文件");
  return targetChanged(path);
}

const targetChanged = (path: string): Error =>
  coreFailure("目标在此期间已被更改，未覆盖: {}", { values: [path], kind: "target-changed" });

/** A rename would replace what has got the name in the meantime. A second link to a file never does. */
async function placeNewFile(staging: string, destination: string): Promise<void> {
  try {
    await onDrive("write", linkAndUnlink)(staging, destination);
  } catch (error) {
    throw isTaken(error) ? refusalOf(destination, await lstat(destination)) : error;
  }
}

const isTaken = (error: unknown) => (error as NodeJS.ErrnoException).code === "EEXIST";

async function linkAndUnlink(staging: string, destination: string): Promise<void> {
  if (await linkOrRename(staging, destination)) await unlink(staging);
}

/** Returns whether the file has both names now. Fails if the new one is taken. */
async function linkOrRename(file: string, newName: string): Promise<boolean> {
  try {
    await link(file, newName);
    return true;
  } catch (error) {
    if (isTaken(error)) throw error;
    // Some file systems have no links, and each reports that in its own way. An empty file then reserves the name.
    await (await open(newName, "wx")).close();
    await rename(file, newName);
    return false;
  }
}

/** Does the same for a thread of its own, which moves thousands of small files. */
export function placeNewFileSync(staging: string, destination: string): void {
  try {
    linkAndUnlinkSync(staging, destination);
  } catch (error) {
    throw isTaken(error) ? refusalOf(destination, lstatSync(destination)) : error;
  }
}

function linkAndUnlinkSync(staging: string, destination: string): void {
  try {
    linkSync(staging, destination);
  } catch (error) {
    if (isTaken(error)) throw error;
    closeSync(openSync(destination, "wx"));
    renameSync(staging, destination);
    return;
  }
  unlinkSync(staging);
}

/**
 * Gives a finished folder its name. What the user has agreed to replace there goes to the trash. The new folder lets in
 * the same users as an old one.
 */
export async function placeFolder(staging: string, destination: string, mayReplace: boolean): Promise<void> {
  const replaced = await unlessMissing(lstat(destination));
  if (replaced) {
    if (!mayReplace) throw targetChanged(destination);
    if (replaced.isDirectory()) await admitSameUsers(staging, destination, replaced);
    await trashItem(destination);
  }
  // Fails if the name is taken again, unless that is by an empty folder.
  await onDrive("write", rename)(staging, destination);
}

async function admitSameUsers(staging: string, folder: string, { uid, gid, mode }: Stats): Promise<void> {
  if (process.platform === "win32") return;
  // Only an administrator can give it to another user.
  await chown(staging, uid, gid).catch(() => {});
  await copyAttributes(folder, staging);
  await chmod(staging, (mode & 0o7777) | 0o700); // Its owner could not move it otherwise.
}

/** Deletes a file that the program has made, unless somebody has changed it since. */
export async function removeUnchanged(path: string, { size, mtime }: FileVersion): Promise<boolean> {
  const found = await lookAt(path);
  if (found?.size !== size || found.mtime !== mtime) return false;
  await onDrive("write", unlink)(path);
  return true;
}

/** Leaves a folder that is not empty. */
export const removeEmptyFolder = onDrive("write", (path: string) =>
  rmdir(path).catch((error) => (["ENOTEMPTY", "EEXIST"].includes(error.code) ? undefined : Promise.reject(error))),
);
