import { readFileSync } from "node:fs";
import { z } from "zod";
import { kindOf } from "../../bridge/error-kinds.ts";
import { identifier, localPath, remotePath } from "../../bridge/records/rules.ts";
import { seenTargetSchema } from "../../bridge/records/transfers.ts";
import { JsonFile } from "../utils/json-file.ts";
import { debugLog, messageOf } from "../utils/logs.ts";

const MAX_AGE_MS = 24 * 60 * 60 * 1000;
const WRITE_RETRY_MS = 5000;
/** Older than any record that is kept. */
const EXPIRED = 0;

const amount = z.number().min(0);
const storedTransferSchema = z.strictObject({
  id: identifier,
  sessionId: identifier,
  connectionId: identifier.optional(),
  remotePath,
  /** The staging file of a download, or the source of an upload. */
  localPath,
  destinationPath: localPath.optional(),
  /**
   * The source's size and its modification time in seconds when the transfer started, even if the source is a local
   * file. For an upload, a time of 0 means that it is unknown.
   */
  remoteSize: amount,
  remoteMtime: amount,
  direction: z.enum(["upload", "download"]),
  stagingPath: localPath.optional(),
  /** What lay at the target when the user decided. Earlier versions did not store it. */
  seenTarget: seenTargetSchema.optional(),
  segmentCount: z.int().min(1).max(64).optional(),
  completedSegments: z.array(z.strictObject({ start: amount, size: amount })).max(10_000),
  /**
   * The number of bytes transferred. Since blocks arrive in any order, these need not be the first bytes of the file.
   */
  singleStreamOffset: amount,
  status: z.enum(["paused", "interrupted"]),
  startedAt: z.number(),
  lastUpdatedAt: z.number(),
});
export type StoredTransfer = z.infer<typeof storedTransferSchema>;

/** The records of single-file transfers that can be resumed, even after a restart. */
export class TransferStore {
  readonly #records = new Map<string, StoredTransfer>();
  #file: JsonFile | undefined;
  #retryTimer: NodeJS.Timeout | undefined;

  /** Loads the records, and returns those that were dropped because they are too old. */
  load(path: string): StoredTransfer[] {
    this.#file = new JsonFile(path, 0);
    const pruned: StoredTransfer[] = [];
    for (const [id, value] of readEntries(path)) {
      const record = storedTransferSchema.safeParse(value).data;
      if (record?.id !== id) continue;
      if (Date.now() - record.lastUpdatedAt > MAX_AGE_MS) pruned.push(record);
      else this.#records.set(id, record);
    }
    if (pruned.length > 0) void this.#flush();
    return pruned;
  }

  get(id: string): StoredTransfer | undefined {
    return this.#records.get(id);
  }

  records(): StoredTransfer[] {
    return [...this.#records.values()];
  }

  save(record: Omit<StoredTransfer, "lastUpdatedAt">): void {
    this.#records.set(record.id, { ...record, lastUpdatedAt: Date.now() });
    void this.#flush();
  }

  /** Call this when a folder on a server has been renamed: what has been sent of an upload into it has moved along. */
  moveUploads(oldPath: string, newPath: string, isOnServer: (record: StoredTransfer) => boolean): void {
    const moved = (path: string) => (path.startsWith(`${oldPath}/`) ? newPath + path.slice(oldPath.length) : path);
    for (const record of this.#records.values()) {
      const { direction, remotePath, stagingPath } = record;
      if (direction !== "upload" || moved(remotePath) === remotePath || !isOnServer(record)) continue;
      Object.assign(record, { remotePath: moved(remotePath) }, stagingPath && { stagingPath: moved(stagingPath) });
      void this.#flush();
    }
  }

  /** Whether the record is still there, and has not expired. */
  isValid(id: string): boolean {
    const record = this.#records.get(id);
    return record !== undefined && record.lastUpdatedAt !== EXPIRED;
  }

  /** Has the next start drop the record and its staging file, unless they are removed before. */
  expire(id: string): void {
    const record = this.#records.get(id);
    if (!record) return;
    this.#records.set(id, { ...record, lastUpdatedAt: EXPIRED });
    void this.#flush();
  }

  remove(id: string): void {
    if (this.#records.delete(id)) void this.#flush();
  }

  async #flush(): Promise<void> {
    try {
      await this.#file?.write(Object.fromEntries(this.#records));
    } catch (error) {
      debugLog("sftp", `failed to save the resumable transfers: ${messageOf(error)}`);
      clearTimeout(this.#retryTimer);
      this.#retryTimer = setTimeout(() => void this.#flush(), WRITE_RETRY_MS).unref();
    }
  }
}

function readEntries(path: string): [string, unknown][] {
  try {
    return Object.entries(JSON.parse(readFileSync(path, "utf8")));
  } catch (error) {
    if (kindOf(error) !== "not-found") debugLog("sftp", `failed to read ${path}: ${messageOf(error)}`);
    return [];
  }
}

export const transferStore = new TransferStore();
