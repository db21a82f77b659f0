/**
 * The file operations of Node.js, limited for each drive, so that a slow drive delays only the operations on itself.
 */
import fs from "node:fs/promises";
import path from "node:path";
import { type Access, driveOf } from "./drives.ts";

type FileOperation = (file: never, ...rest: never[]) => Promise<unknown>;

/**
 * Limits an operation that begins with a path. `entry` stands for what is read in a folder, which may itself be a link
 * to another drive.
 */
export const onDrive = <Operation extends FileOperation>(access: Access, operation: Operation, entry = ""): Operation =>
  (async (file, ...rest) =>
    (await driveOf(path.join(file, entry))).run(file, access, () => operation(file, ...rest))) as Operation;

export const lstat = onDrive("read", fs.lstat);
export const stat = onDrive("read", fs.stat);
export const readdir = onDrive("read", fs.readdir, "entry");
export const chmod = onDrive("write", fs.chmod);
export const chown = onDrive("write", fs.chown);
export const copyFile = onDrive("write", fs.copyFile);
export const mkdir = onDrive("write", fs.mkdir);
export const rename = onDrive("write", fs.rename);
export const rmdir = onDrive("write", fs.rmdir);
export const unlink = onDrive("write", fs.unlink);
export const utimes = onDrive("write", fs.utimes);
export const writeFile = onDrive("write", fs.writeFile);

/** Completes when the file's content is on the disk, and would survive a power failure. */
export const syncFile = onDrive("write", async (path: string) => {
  const file = await fs.open(path, "r+");
  await file.datasync().finally(() => file.close());
});
