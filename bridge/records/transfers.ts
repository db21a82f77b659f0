import { z } from "zod";
import type { ErrorKind } from "../error-kinds.ts";
import { text } from "./rules.ts";

export interface RemoteFileEntry {
  name: string;
  path: string;
  type: "file" | "directory" | "symlink" | "other";
  size: number;
  sizeFormatted: string;
  modifiedAt: number;
  modifiedAtFormatted: string;
  permissions: string;
  owner: string;
  group: string;
  target?: string;
}

export interface SearchAnswer {
  entries: RemoteFileEntry[];
  /** Why there may be more than these. */
  limit?: "results" | "depth";
  /** Folders that could not be listed, so that what lies in them was not found. */
  unread?: { first: string; count: number };
}

export type RemotePathInfo =
  | { kind: RemoteFileEntry["type"]; entry: RemoteFileEntry }
  | { kind: "missing" }
  | { kind: "inaccessible"; error: string };

/** What became of one request for many paths. */
export interface PathsResult {
  succeeded: string[];
  failed: { path: string; error: string; kind?: ErrorKind }[];
}

/** An entry without its keys and its path, which would be most of a large listing's bytes. The bridge restores both. */
export type EntryRow = [
  name: string,
  type: RemoteFileEntry["type"],
  size: number,
  sizeFormatted: string,
  modifiedAt: number,
  modifiedAtFormatted: string,
  permissions: string,
  owner: string,
  group: string,
  target?: string,
];

export interface ListStreamBatch {
  requestId: string;
  rows: EntryRow[];
}

export type ListStreamResult = { ok: true } | { ok: false; error: "No such file"; errorCode: "not_found" };

export const extractOptionsSchema = z.strictObject({
  overwrite: z.boolean(),
  permissions: z
    .string()
    .regex(/^[0-7]{3,4}$/, { error: "权限必须是3或4位八进制数字" })
    .optional(),
});
export type ExtractOptions = z.infer<typeof extractOptionsSchema>;

export const fileContent = text(16_777_216);
const remoteDocumentEncodingSchema = z.enum([
  "UTF-8",
  "UTF-16LE",
  "UTF-16BE",
  "GB18030",
  "GBK",
  "GB2312",
  "Big5",
  "Shift_JIS",
  "Latin-1",
]);
const remoteDocumentBomSchema = z.enum(["none", "utf8", "utf16le", "utf16be"]);
const remoteDocumentLineEndingSchema = z.enum(["LF", "CRLF", "CR"]);
const remoteDocumentVersionSchema = z.strictObject({
  size: z.int().min(0).max(16_777_216),
  /** Seconds. */
  mtime: z.number().min(0),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
  /** Who may read, write and execute the file. */
  mode: z.int().min(0).max(0o777).optional(),
});
export const remoteDocumentWriteSchema = z.strictObject({
  content: fileContent,
  encoding: remoteDocumentEncodingSchema,
  bom: remoteDocumentBomSchema,
  /** Written for every line break. Without it, each stays as it is in the text. */
  lineEnding: remoteDocumentLineEndingSchema.optional(),
  expectedVersion: remoteDocumentVersionSchema.optional(),
  /** For a file that has been deleted since it was read. */
  mode: remoteDocumentVersionSchema.shape.mode,
});

export type RemoteDocumentEncoding = z.infer<typeof remoteDocumentEncodingSchema>;
export type RemoteDocumentVersion = z.infer<typeof remoteDocumentVersionSchema>;
export type RemoteDocumentWrite = z.infer<typeof remoteDocumentWriteSchema>;
export interface RemoteDocumentContent {
  content: string;
  encoding: RemoteDocumentEncoding;
  bom: z.infer<typeof remoteDocumentBomSchema>;
  lineEnding: z.infer<typeof remoteDocumentLineEndingSchema>;
  version: RemoteDocumentVersion;
}

export type TransferStatus = "queued" | "transferring" | "paused" | "completed" | "failed" | "cancelled";
export type ConflictPolicy = "overwrite" | "incremental" | "mirror" | "skip";
export const pathConflictPolicySchema = z.enum(["error", "replace", "merge"]);
export type PathConflictPolicy = z.infer<typeof pathConflictPolicySchema>;

/** Tells two states of a file apart. The time is in seconds, as precisely as the disk or the server keeps it. */
export const fileVersionSchema = z.strictObject({ size: z.number().min(0), mtime: z.number() });
export type FileVersion = z.infer<typeof fileVersionSchema>;

export type LocalFileInfo = FileVersion & { isDirectory: boolean };

/** What lay at a target when the user decided: null for nothing. */
export const seenTargetSchema = fileVersionSchema.nullable();
export type SeenTarget = z.infer<typeof seenTargetSchema>;

export interface TransferItem {
  id: string;
  sessionId: string;
  localPath: string;
  remotePath: string;
  filename: string;
  size: number;
  transferred: number;
  direction: "upload" | "download";
  status: TransferStatus;
  /** Bytes per second. */
  speed: number;
  startedAt?: number;
  completedAt?: number;
  error?: string;
  /** What the user should know of a transfer that has completed: each a sentence of the core's. */
  remarks?: string[];
  canResume?: boolean;
  resumeOffset?: number;
  entryType?: "file" | "directory";
  packed?: boolean;
  hidden?: boolean;
  /** Missing where the user has agreed to replace whatever is there. */
  seenTarget?: SeenTarget | undefined;
}

export type TransferCallResult =
  { ok: true } | { ok: false; disconnected?: true; paused?: true; cancelled?: true; expired?: true };

export interface DiscardResumableResult {
  discarded: number;
  partFilesRemoved: number;
  skippedActive: number;
}

export interface RcloneProgress {
  transferred: number;
  totalBytes: number;
  speed: number;
  eta: string;
  filesTransferred: number;
  filesTotal: number;
  status: "running" | "finished" | "error";
  checking: boolean;
  error?: string;
}

export interface StreamPortInfo {
  /** 0 while the stream server is not running. */
  port: number;
  token: string;
}
