import type { EntryRow, RemoteFileEntry } from "../../bridge/records/transfers.ts";
import type { SftpAttrs, SftpListEntry } from "../ssh/protocol.ts";

/** Uses the system's locale, with a fixed number of digits, so that all dates fit the column of the file list. */
const createDateFormat = () =>
  new Intl.DateTimeFormat(undefined, {
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
    second: "2-digit",
    hourCycle: "h23",
  });
/** Made for the first entry: it takes longer than loading a hundred modules. Later ones take little. */
let dateFormat: Intl.DateTimeFormat | undefined;
let formatMadeAt = 0;
/** A format keeps the time zone that it was made in, but a computer travels. */
const FORMAT_LIFETIME_MS = 60_000;

/**
 * A cache, because formatting the date is the slowest part of creating an entry. Files that were unpacked or copied
 * together often have the same date.
 */
const dateTexts = new Map<number, string>();
const MAX_DATE_TEXTS = 4096;

function formatDate(seconds: number): string {
  if (!dateFormat || performance.now() - formatMadeAt > FORMAT_LIFETIME_MS) {
    // Node.js asks the system for its time zone only at the start, and when this variable is changed.
    if (process.env.TZ === undefined) delete process.env.TZ;
    dateFormat = createDateFormat();
    formatMadeAt = performance.now();
    dateTexts.clear();
  }
  let text = dateTexts.get(seconds);
  if (text === undefined) {
    if (dateTexts.size === MAX_DATE_TEXTS) dateTexts.clear();
    text = dateFormat.format(seconds * 1000);
    dateTexts.set(seconds, text);
  }
  return text;
}

/** Converts directory entries for the page. Keeps the server's order, and leaves out "." and "..". */
export function mapDirectoryEntries(directory: string, listed: SftpListEntry[]): RemoteFileEntry[] {
  const prefix = directory.endsWith("/") ? directory : `${directory}/`;
  return listed
    .filter(({ filename }) => filename !== "." && filename !== "..")
    .map(({ filename, longname, attrs }) => {
      const [, linkCount = "", ...owners] = longname.split(/\s+/, 4);
      const [owner, group] = /^[\d?]/.test(linkCount) ? owners : []; // Not every server writes a line of `ls`.
      return toEntry(filename, prefix + filename, attrs, owner, group);
    });
}

export const statEntry = (path: string, attrs: SftpAttrs): RemoteFileEntry =>
  toEntry(path.slice(path.lastIndexOf("/") + 1) || path, path, attrs);

function toEntry(name: string, path: string, attrs: SftpAttrs, owner?: string, group?: string): RemoteFileEntry {
  return {
    name,
    path,
    type: mapFileType(attrs),
    size: attrs.size,
    sizeFormatted: formatListedSize(attrs.size),
    modifiedAt: attrs.mtime * 1000,
    modifiedAtFormatted: attrs.mtime ? formatDate(attrs.mtime) : "-",
    permissions: attrs.mode ? formatPermissions(attrs.mode) : "-",
    owner: owner || String(attrs.uid),
    group: group || String(attrs.gid),
  };
}

export function toEntryRow(entry: RemoteFileEntry): EntryRow {
  const { name, type, size, sizeFormatted, modifiedAt, modifiedAtFormatted, permissions, owner, group, target } = entry;
  const row: EntryRow = [name, type, size, sizeFormatted, modifiedAt, modifiedAtFormatted, permissions, owner, group];
  if (target !== undefined) row.push(target);
  return row;
}

function mapFileType({ isDirectory, isSymbolicLink, isFile }: SftpAttrs): RemoteFileEntry["type"] {
  if (isDirectory) return "directory";
  if (isSymbolicLink) return "symlink";
  return isFile ? "file" : "other";
}

const SIZE_UNITS = "BKMGT";

/** In the form of the file list, which has more decimals than the page's other sizes. */
export function formatListedSize(bytes: number): string {
  if (bytes === 0) return "0 B";
  const exponent = Math.min(Math.floor(Math.log2(bytes) / 10), SIZE_UNITS.length - 1);
  return `${Number((bytes / 1024 ** exponent).toFixed(2))}${SIZE_UNITS[exponent]}`;
}

const TRIPLETS = ["---", "--x", "-w-", "-wx", "r--", "r-x", "rw-", "rwx"];

export function formatPermissions(mode: number): string {
  const kind = (mode & 0o170000) === 0o040000 ? "d" : "-";
  return `${kind}${TRIPLETS[(mode >> 6) & 7]}${TRIPLETS[(mode >> 3) & 7]}${TRIPLETS[mode & 7]}`;
}
