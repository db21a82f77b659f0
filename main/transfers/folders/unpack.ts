import { createReadStream } from "node:fs";
import { copyFile, mkdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { createGunzip } from "node:zlib";
import { coreFailure } from "../../../bridge/error-kinds.ts";
import { MAX_REMOTE_PATH_LENGTH } from "../../../bridge/limits.ts";
import { decodeNames } from "../../../bridge/remote-names.ts";
import { isManagedName } from "../../sftp/staging.ts";
import { newFileMode, newFolderMode } from "../../utils/file-modes.ts";
import { applyLocalMtime } from "../targets.ts";
import { entryNameParts, resolveArchiveEntryPath } from "./local-paths.ts";
import { pathKey } from "./path-case.ts";

export interface Unpacking {
  /** A tar file, compressed with gzip. */
  archivePath: string;
  directory: string;
  /** The one folder that every entry must lie in. */
  rootName: string;
  signal: AbortSignal;
  onFile(): void;
}

interface Entry extends AsyncIterable<Uint8Array> {
  header: {
    name: string;
    linkname?: string | null;
    /** Extended attributes, which are UTF-8. They replace the others. */
    pax?: { path?: string; linkpath?: string } | null;
    type?: string | null;
    mode?: number;
    mtime?: Date;
  };
  resume(): unknown;
}

/**
 * The maximum length of the extra header that precedes an entry with a long name. Parsing one of several megabytes
 * would block the event loop, and so all sessions, for seconds.
 */
const MAX_HEADER_LENGTH = 64 * 1024;
/** The maximum total length of the paths that are kept in memory, in characters. Enough for a million files. */
const MAX_PATHS_LENGTH = 250_000_000;
/** Added to the length of each path for the other memory that an entry uses. */
const ENTRY_SIZE = 100;

/** An entry that is neither a folder nor a regular file, such as a symbolic link. */
export interface SkippedEntry {
  name: string;
  localPath: string;
}

/** The parser is told to return one character for each byte of a name. */
const decodeName = (name: string) => decodeNames(Buffer.from(name, "latin1"));

/**
 * Unpacks the folders and regular files of an untrusted archive, and returns the entries that it skipped. Nothing is left
 * of what others were staging when it was made.
 */
export async function unpackArchive({
  archivePath,
  directory,
  rootName,
  signal,
  onFile,
}: Unpacking): Promise<SkippedEntry[]> {
  const { default: tar } = await import("tar-stream");
  const seen = new Map<string, { localPath: string; kind: "directory" | "file" | "skipped" }>();
  const skipped = new Map<string, SkippedEntry>();
  const createdDirs = new Set<string>();
  const staged = new Set<string>();
  let pathsLength = 0;

  async function ensureDirectory(localPath: string, mode?: number): Promise<void> {
    if (createdDirs.has(localPath)) return;
    await mkdir(localPath, { recursive: true, mode });
    createdDirs.add(localPath);
  }

  function placeOf(name: string): string {
    const [root = ""] = entryNameParts(name);
    if (pathKey(root) !== pathKey(rootName)) throw coreFailure("归档路径不属于目标目录: {}", { values: [name] });
    return resolveArchiveEntryPath(directory, name);
  }

  /** Returns the entry that a hard link refers to. All names of a file but the first are stored as hard links. */
  function originalOf({ header }: Entry) {
    const name = header.pax?.linkpath ?? decodeName(header.linkname ?? "");
    const original = seen.get(pathKey(placeOf(name)));
    if (!original || original.kind === "directory") throw coreFailure("归档包含无效路径");
    return original;
  }

  async function unpackEntry(entry: Entry): Promise<void> {
    const { type, pax } = entry.header;
    const name = pax?.path ?? decodeName(entry.header.name);
    if (name.length > MAX_REMOTE_PATH_LENGTH) throw coreFailure("归档包含无效路径");
    const localPath = placeOf(name);
    pathsLength += localPath.length + ENTRY_SIZE;
    if (pathsLength > MAX_PATHS_LENGTH) throw coreFailure("归档的内容过多，无法解压", { kind: "too-large" });
    if (isManagedName(path.basename(localPath))) staged.add(localPath);
    const original = type === "link" ? originalOf(entry) : undefined;
    const isFile = type === "file" || type === "contiguous-file";
    const kind = original?.kind ?? (isFile ? "file" : type === "directory" ? "directory" : "skipped");

    // Nothing was written for a skipped entry, so it does not conflict with others of the same name.
    const earlier = seen.get(pathKey(localPath));
    if (earlier && kind === "skipped") return;
    const isRepeatedDirectory = kind === "directory" && earlier?.localPath === localPath;
    if (earlier && earlier.kind !== "skipped" && !isRepeatedDirectory)
      throw coreFailure("归档包含冲突路径: {}", { values: [name] });
    seen.set(pathKey(localPath), { localPath, kind });
    if (kind === "skipped") skipped.set(pathKey(localPath), { name, localPath });
    else skipped.delete(pathKey(localPath));

    if (kind === "directory") await ensureDirectory(localPath, newFolderMode(entry.header.mode));
    if (kind !== "file") return;
    onFile();
    await ensureDirectory(path.dirname(localPath));
    if (original) await copyFile(original.localPath, localPath);
    else await writeFile(localPath, entry, { flag: "wx", mode: newFileMode(entry.header.mode) });
    // A later incremental download recognises unchanged files by this time.
    await applyLocalMtime(localPath, (entry.header.mtime?.getTime() ?? 0) / 1000);
  }

  await ensureDirectory(directory);
  const [gunzip, reader] = [createGunzip(), tar.extract({ filenameEncoding: "latin1" } as object)];
  limitHeaders(reader);
  // When the reader or the unpacking fails, the other fails as a consequence. Only the first failure tells the reason.
  const failures: unknown[] = [];
  const note = (error: unknown) => void failures.push(error);
  gunzip.once("error", note);
  async function unpackEntries(): Promise<void> {
    for await (const entry of reader as AsyncIterable<Entry>) {
      await unpackEntry(entry).catch(note);
      if (failures.length > 0) return;
      entry.resume();
    }
  }
  // Both are awaited even after a failure, because writing must have ended when the caller removes the directory.
  const reading: Promise<void> = pipeline(createReadStream(archivePath), gunzip, reader as never, { signal });
  await Promise.all([reading.catch(note), unpackEntries().catch(note)]);
  if (failures.length > 0) throw failures[0];
  // Not before: other files may be hard links to them.
  for (const part of staged) await rm(part, { recursive: true, force: true });
  return [...skipped.values()].filter(({ name }) => !name.split("/").some(isManagedName));
}

/** The parser's own limit for headers is far too high and cannot be configured. */
function limitHeaders(reader: object): void {
  const parser = reader as { _decodeLongHeader(header: Uint8Array): void };
  const decode = parser._decodeLongHeader;
  parser._decodeLongHeader = function (header) {
    if (header.length > MAX_HEADER_LENGTH) throw coreFailure("归档包含无效路径");
    decode.call(this, header);
  };
}
