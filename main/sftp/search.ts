import type { RemoteFileEntry } from "../../bridge/records/transfers.ts";
import { sshManager } from "../ssh/manager.ts";
import { forEachConcurrently } from "../utils/concurrently.ts";
import { mapDirectoryEntries } from "./entries.ts";
import { fillSymlinkTargets } from "./listing.ts";
import { isSftpPathNotFoundError, isSftpPermissionError } from "./path-info.ts";

const MAX_DEPTH = 5;
const MAX_RESULTS = 200;
const MAX_LISTINGS = 8;

const activeSearches = new Map<string, { cancelled: boolean }>();

/** The entries below the root whose name holds the query, level by level. Links are reported but not entered. */
export async function search(
  sessionId: string,
  rootPath: string,
  query: string,
  requestId: string,
): Promise<RemoteFileEntry[]> {
  const key = `${sessionId}:${requestId}`;
  const state = { cancelled: false };
  activeSearches.set(key, state);
  const wanted = query.toLocaleLowerCase();
  const results: RemoteFileEntry[] = [];

  const entriesOf = async (directory: string) => {
    try {
      return mapDirectoryEntries(directory, await sshManager.sftpList(sessionId, directory));
    } catch (error) {
      if (directory !== rootPath && (isSftpPathNotFoundError(error) || isSftpPermissionError(error))) return [];
      throw error;
    }
  };

  try {
    let level = [rootPath];
    for (let depth = 1; depth <= MAX_DEPTH; depth++) {
      const nextLevel: string[] = [];
      await forEachConcurrently(level, MAX_LISTINGS, async (directory) => {
        if (state.cancelled || results.length >= MAX_RESULTS) return;
        const entries = await entriesOf(directory);
        const matches = entries
          .filter(({ name }) => name.toLocaleLowerCase().includes(wanted))
          .slice(0, MAX_RESULTS - results.length);
        results.push(...matches);
        await fillSymlinkTargets(sessionId, matches);
        for (const { type, path } of entries) if (type === "directory") nextLevel.push(path);
      });
      if (state.cancelled) throw Object.assign(new Error("搜索已取消"), { name: "AbortError" });
      level = nextLevel;
    }
    return results;
  } finally {
    if (activeSearches.get(key) === state) activeSearches.delete(key);
  }
}

/** Takes effect when the listings in flight have ended. */
export function cancelSearch(sessionId: string, requestId: string): void {
  const state = activeSearches.get(`${sessionId}:${requestId}`);
  if (state) state.cancelled = true;
}

export function cancelAllSearches(): void {
  for (const state of activeSearches.values()) state.cancelled = true;
}
