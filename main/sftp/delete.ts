import { randomUUID } from "node:crypto";
import { coreFailure, errorOfKind, kindOf, textForUser } from "../../bridge/error-kinds.ts";
import { MAX_REMOTE_PATH_LENGTH } from "../../bridge/limits.ts";
import type { PathsResult, RemoteFileEntry } from "../../bridge/records/transfers.ts";
import { sshManager } from "../ssh/manager.ts";
import type { SftpListEntry } from "../ssh/protocol.ts";
import { forEachConcurrently } from "../utils/concurrently.ts";
import { mapDirectoryEntries } from "./entries.ts";
import { runForPaths } from "./many-paths.ts";

const MAX_REMOVALS = 8;

/** The abort controllers of the running deletions, by session id. */
const running = new Map<string, Set<AbortController>>();

/** Files that are already deleted stay deleted; the rest of each deletion fails as cancelled. */
export function cancelDeletions(sessionId: string): void {
  for (const stop of running.get(sessionId) ?? []) stop.abort(errorOfKind("cancelled", "Deletion cancelled"));
}

export async function deletePaths(sessionId: string, paths: string[], isFast = false): Promise<PathsResult> {
  const stop = new AbortController();
  const deletions = running.get(sessionId) ?? new Set();
  running.set(sessionId, deletions.add(stop));
  try {
    return await deleteEach(sessionId, paths, isFast, stop.signal);
  } finally {
    deletions.delete(stop);
    if (deletions.size === 0) running.delete(sessionId);
  }
}

/** Deletes every path that can be deleted, either many at a time with a shell command, or one by one over SFTP. */
async function deleteEach(
  sessionId: string,
  paths: string[],
  isFast: boolean,
  signal: AbortSignal,
): Promise<PathsResult> {
  // Names that are not valid UTF-8 are listed with U+FFFD. `rm -f` would not find such a name, and would report
  // success.
  const isUnknown = (path: string) => path.includes("\uFFFD");
  const known = isFast ? paths.filter((path) => !isUnknown(path)) : [];
  const result = await runForPaths(sessionId, "rm -rf --", known, signal);
  const attempt = async (path: string) => {
    try {
      signal.throwIfAborted();
      await deleteRemotePath(sessionId, path, signal);
      result.succeeded.push(path);
    } catch (error) {
      result.failed.push({ path, error: textForUser(error), kind: kindOf(error) });
    }
  };
  for (const path of paths) if (!isFast || isUnknown(path)) await attempt(path);
  return result;
}

/** How many entries of a directory are listed and removed before more of them are listed. */
const ENTRIES_AT_A_TIME = 1000;

/** Removes a file, a link, or a directory with all its contents over SFTP. Stops at the first failure. */
export async function deleteRemotePath(sessionId: string, path: string, signal?: AbortSignal): Promise<void> {
  const { isDirectory } = await sshManager.sftpLstat(sessionId, path);
  await (isDirectory
    ? new TreeRemoval(sessionId, signal).removeDirectory(path)
    : sshManager.sftpUnlink(sessionId, path));
}

/**
 * Removes a directory tree. A hostile server can make it endlessly deep or wide, so it is never held in memory as a
 * whole.
 */
class TreeRemoval {
  readonly #sessionId: string;
  readonly #signal: AbortSignal | undefined;
  /**
   * The number of directories whose entries are being removed in parallel. It is limited; in all further directories,
   * entries are removed one by one.
   */
  #parallelDirectories = 0;

  constructor(sessionId: string, signal: AbortSignal | undefined) {
    this.#sessionId = sessionId;
    this.#signal = signal;
  }

  async removeDirectory(path: string): Promise<void> {
    // The directories of a hostile server can be nested without end.
    if (path.length > MAX_REMOTE_PATH_LENGTH)
      throw coreFailure("文件夹嵌套过深: {}", { values: [`${path.slice(0, 100)}…`] });
    for (let isWhole = false; !isWhole; ) {
      this.#signal?.throwIfAborted();
      const listed = await listSome(this.#sessionId, path);
      isWhole = listed.isWhole;
      await this.#removeEntries(listed.entries);
    }
    await sshManager.sftpRmdir(this.#sessionId, path);
  }

  async #removeEntries(entries: RemoteFileEntry[]): Promise<void> {
    const isParallel = this.#parallelDirectories < MAX_REMOVALS;
    if (isParallel) this.#parallelDirectories += 1;
    try {
      await forEachConcurrently(entries, isParallel ? MAX_REMOVALS : 1, async ({ type, path }) => {
        this.#signal?.throwIfAborted();
        await (type === "directory" ? this.removeDirectory(path) : sshManager.sftpUnlink(this.#sessionId, path));
      });
    } finally {
      if (isParallel) this.#parallelDirectories -= 1;
    }
  }
}

/** Lists the first entries of a directory, or all of them if there are few. */
async function listSome(sessionId: string, path: string): Promise<{ entries: RemoteFileEntry[]; isWhole: boolean }> {
  const listed: SftpListEntry[][] = [];
  let count = 0;
  const streamId = randomUUID();
  const isWhole = await sshManager
    .sftpListStream(sessionId, path, streamId, (batch) => {
      listed.push(batch);
      count += batch.length;
      if (count >= ENTRIES_AT_A_TIME) sshManager.cancelSftpListStream(sessionId, streamId);
    })
    .then(
      () => true,
      (error) => (kindOf(error) === "cancelled" ? false : Promise.reject(error)),
    );
  return { entries: mapDirectoryEntries(path, listed.flat()), isWhole };
}
