/*
 * Builds file attributes from plain numbers, and list entries from rows that hold those numbers in
 * a fixed order.
 */
import type { SftpAttrs, SftpListEntry, SftpListRow } from "./protocol.ts";

export function toAttrs({
  size = 0,
  mode = 0,
  uid = 0,
  gid = 0,
  mtime = 0,
}: Partial<Pick<SftpAttrs, "size" | "mode" | "uid" | "gid" | "mtime">>): SftpAttrs {
  // The mask keeps only the file type bits: 0o100644 gives 0o100000, a regular file.
  const kind = mode & 0o170000;
  return {
    size,
    mode,
    uid,
    gid,
    mtime,
    isDirectory: kind === 0o040000,
    isFile: kind === 0o100000,
    isSymbolicLink: kind === 0o120000,
  };
}

export const toListEntry = ([filename, longname, size, mode, uid, gid, mtime]: SftpListRow): SftpListEntry => ({
  filename,
  longname,
  attrs: toAttrs({ size, mode, uid, gid, mtime }),
});
