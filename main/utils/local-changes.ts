/*
 * The one place where files on this computer that the program did not make are replaced or deleted.
 * `scripts/check-file-changes.ts` refuses such calls elsewhere. What the user may have edited goes to the trash instead.
 */
import { closeSync, linkSync, lstatSync, openSync, renameSync, type Stats, unlinkSync } from "node:fs";
import { link, open, rename, rmdir, unlink } from "node:fs/promises";
import { coreFailure } from "../../bridge/error-kinds.ts";
import type { FileVersion, SeenTarget } from "../../bridge/records/transfers.ts";
import { trashItem } from "../../desktop/system-files.ts";
import { chmod, chown, lstat, onDrive } from "./drive-files.ts";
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
 * Gives a finished staging file the name of its destination. Replaces a file only if that is still what the user has
 * `seen` there when he agreed; `undefined` stands for whatever is there. The new file takes over its owner, and who may
 * do what with it. Otherwise fails, and leaves the staging file. `hasAttributes` is what `mayHaveAttributes` says about a
 * folder that the file is in.
 */
export async function placeFile(
  staging: string,
  destination: string,
  seen: SeenTarget | undefined,
  hasAttributes = true,
): Promise<void> {
  const replaced = seen === null ? undefined : await checkTarget(destination, seen);
  if (!replaced) return placeNewFile(staging, destination);
  try {
    await takeOver(staging, destination, replaced, hasAttributes);
    await checkTarget(destination, versionOf(replaced)); // That took long enough for somebody to save the old file.
    await onDrive("write", moveOver)(staging, destination);
  } catch (error) {
    throw Object.assign(error as Error, { path: destination }); // the user does not know the staging file
  }
}

async function takeOver(staging: string, destination: string, replaced: Stats, hasAttributes: boolean): Promise<void> {
  const staged = await lstat(staging);
  const hasOtherOwner = process.platform !== "win32" && (staged.uid !== replaced.uid || staged.gid !== replaced.gid);
  // The owner is changed first, because that clears the setuid and setgid bits.
  if (hasOtherOwner) await chown(staging, replaced.uid, replaced.gid);
  if (hasAttributes) await copyAttributes(destination, staging);
  const mode = replaced.mode & 0o7777;
  if (hasOtherOwner || (staged.mode & 0o7777) !== mode) await chmod(staging, mode);
}

/** Fails unless a file may be put there: because nothing is there, or what the user has agreed to replace. */
export async function checkTarget(path: string, seen: SeenTarget | undefined): Promise<Stats | undefined> {
  const found = await unlessMissing(lstat(path));
  if (!found) return undefined;
  if (!found.isFile()) throw refusalOf(path, found);
  const isSeen = seen === undefined || (found.size === seen?.size && found.mtimeMs / 1000 === seen.mtime);
  if (!isSeen) throw refusalOf(path, found);
  return found;
}

function refusalOf(path: string, found: Stats): Error {
  if (found.isDirectory()) return coreFailure("拒绝用文件替换本机文件夹: {}", { values: [path] });
  if (found.isSymbolicLink()) return coreFailure("拒绝用文件替换本机符号链接: {}", { values: [path] });
  if (!found.isFile()) return coreFailure("拒绝替换符号链接或特殊文件");
  return targetChanged(path);
}

export const targetChanged = (path: string): Error =>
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
  try {
    await link(staging, destination);
  } catch (error) {
    if (isTaken(error)) throw error;
    // Some file systems have no links, and each reports that in its own way. An empty file then reserves the name.
    await (await open(destination, "wx")).close();
    return rename(staging, destination);
  }
  await unlink(staging);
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
