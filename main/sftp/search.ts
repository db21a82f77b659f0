import { randomUUID } from "node:crypto";
import { coreFailure, kindOf } from "../../bridge/error-kinds.ts";
import { MAX_SEARCH_DEPTH, MAX_SEARCH_RESULTS } from "../../bridge/limits.ts";
import type { RemoteFileEntry, SearchAnswer } from "../../bridge/records/transfers.ts";
import { readableNames } from "../../bridge/remote-names.ts";
import { sshManager } from "../ssh/manager.ts";
import type { SftpListEntry } from "../ssh/protocol.ts";
import { forEachConcurrently } from "../utils/concurrently.ts";
import { mapDirectoryEntries } from "./entries.ts";
import { fillSymlinkTargets } from "./listing.ts";
import { isSftpPathNotFoundError } from "./path-info.ts";

/** One result more is looked for, to know whether there are more. */
const MAX_RESULTS = MAX_SEARCH_RESULTS + 1;
const MAX_LISTINGS = 8;
/** The maximum number of directories on one level that are waiting to be searched. */
const MAX_DIRECTORIES = 200_000;
/** The maximum length of their paths, in characters. */
const MAX_PATHS_LENGTH = 20_000_000;

const activeSearches = new Map<string, { cancelled: boolean }>();

/**
 * Finds the entries below the root whose name contains the query, level by level. Symbolic links are reported but not
 * followed, and a folder that cannot be listed is left out and counted.
 */
export async function search(
  sessionId: string,
  rootPath: string,
  query: string,
  requestId: string,
): Promise<SearchAnswer> {
  const key = `${sessionId}:${requestId}`;
  const state = { cancelled: false };
  activeSearches.set(key, state);
  const wanted = query.toLocaleLowerCase();
  const results: RemoteFileEntry[] = [];
  const unread: string[] = [];
  let nextLevel = [rootPath];
  let pathsLength = 0;
  let hasDeeperLevel = false as boolean;
  const hasTooMany = () => nextLevel.length > MAX_DIRECTORIES || pathsLength > MAX_PATHS_LENGTH;

  /** Searches each batch of entries as it arrives, because a directory listing may not fit into memory. */
  const searchDirectory = async (directory: string, isLastLevel: boolean) => {
    const matches: RemoteFileEntry[] = [];
    const streamId = randomUUID();
    const onBatch = (listed: SftpListEntry[]) => {
      const entries = mapDirectoryEntries(directory, listed);
      const found = entries.filter(({ name }) => readableNames(name).toLocaleLowerCase().includes(wanted));
      matches.push(...found.slice(0, Math.max(0, MAX_RESULTS - results.length - matches.length)));
      for (const { type, path } of entries) {
        if (type !== "directory") continue;
        hasDeeperLevel ||= isLastLevel;
        if (isLastLevel) continue;
        nextLevel.push(path);
        pathsLength += path.length;
      }
      const isDone = results.length + matches.length >= MAX_RESULTS || hasTooMany();
      if (state.cancelled || isDone) sshManager.cancelSftpListStream(sessionId, streamId);
    };
    try {
      await sshManager.sftpListStream(sessionId, directory, streamId, onBatch);
    } catch (error) {
      if (directory === rootPath && kindOf(error) !== "cancelled") throw error;
      if (kindOf(error) === "session-unavailable") throw error;
      if (kindOf(error) !== "cancelled" && !isSftpPathNotFoundError(error)) unread.push(directory);
    }
    if (hasTooMany()) throw coreFailure("目录过多，无法搜索", { kind: "too-large" });
    matches.splice(Math.max(0, MAX_RESULTS - results.length)); // Parallel searches may have added results.
    results.push(...matches);
    await fillSymlinkTargets(sessionId, matches);
  };

  try {
    for (let depth = 1; depth <= MAX_SEARCH_DEPTH; depth++) {
      const level = nextLevel;
      nextLevel = [];
      pathsLength = 0;
      await forEachConcurrently(level, MAX_LISTINGS, async (directory) => {
        if (state.cancelled || results.length >= MAX_RESULTS) return;
        await searchDirectory(directory, depth === MAX_SEARCH_DEPTH);
      });
      if (state.cancelled) throw Object.assign(coreFailure("搜索已取消"), { name: "AbortError" });
    }
    const [first] = unread;
    const missed = first === undefined ? {} : { unread: { first, count: unread.length } };
    if (results.length === MAX_RESULTS) return { entries: results.slice(0, -1), limit: "results", ...missed };
    return { entries: results, ...(hasDeeperLevel && { limit: "depth" }), ...missed };
  } finally {
    if (activeSearches.get(key) === state) activeSearches.delete(key);
  }
}

/** Takes effect when the running directory listings have ended. */
export function cancelSearch(sessionId: string, requestId: string): void {
  const state = activeSearches.get(`${sessionId}:${requestId}`);
  if (state) state.cancelled = true;
}

export function cancelAllSearches(): void {
  for (const state of activeSearches.values()) state.cancelled = true;
}
