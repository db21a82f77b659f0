import fs from "node:fs";
import os from "node:os";
import path from "node:path";

const { O_APPEND, O_CREAT, O_NOFOLLOW = 0, O_NONBLOCK = 0, O_RDWR } = fs.constants;
const ownUserId = process.getuid?.();

/**
 * Returns a path with that name in the temporary directory. If another user of the computer already uses the name, this
 * user's id is added to it.
 */
export function inTemporaryDirectory(name: string): string {
  const place = path.join(os.tmpdir(), name);
  const owner = fs.lstatSync(place, { throwIfNoEntry: false })?.uid;
  const isTaken = owner !== undefined && ownUserId !== undefined && owner !== ownUserId;
  return isTaken ? place.replace(/(?=\.log$)|$/, `-${ownUserId}`) : place;
}

function assertOwn(stats: fs.Stats, place: string) {
  if (ownUserId !== undefined && stats.uid !== ownUserId) throw new Error(`${place} belongs to another user`);
}

/**
 * Opens a file for appending in a directory that other users can write to. Fails if another user may have prepared
 * something under its name: a symbolic link, a pipe, a file of their own or a hard link to one of our files.
 */
export function openPrivateFile(file: string): number {
  const handle = fs.openSync(file, O_RDWR | O_APPEND | O_CREAT | O_NOFOLLOW | O_NONBLOCK, 0o600);
  try {
    const stats = fs.fstatSync(handle);
    if (!stats.isFile() || stats.nlink > 1) throw new Error(`${file} is not a file of its own`);
    assertOwn(stats, file);
    if (ownUserId !== undefined && stats.mode & 0o077) fs.fchmodSync(handle, 0o600);
    return handle;
  } catch (error) {
    fs.closeSync(handle);
    throw error;
  }
}

export function appendPrivately(file: string, text: string): void {
  const handle = openPrivateFile(file);
  try {
    fs.writeFileSync(handle, text);
  } finally {
    fs.closeSync(handle);
  }
}

/**
 * Creates a directory that only this user can access, in a place where another user may already have created one of
 * that name.
 */
export function makePrivateDirectory(directory: string): void {
  try {
    fs.mkdirSync(directory, { mode: 0o700 });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
  }
  const stats = fs.lstatSync(directory);
  if (!stats.isDirectory()) throw new Error(`${directory} is not a folder`);
  assertOwn(stats, directory);
  if (ownUserId !== undefined && stats.mode & 0o077) fs.chmodSync(directory, 0o700);
}
