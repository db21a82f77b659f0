import { withMember } from "../state/map-updates.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { getActiveSessionId, getCurrentPath } from "./active-session.ts";
import { hasCompleteListing } from "./listings.ts";
import { ensureTreeEntry, listForTree, loadDirectory, notifyLoadFailure } from "./load-directory.ts";
import { watchEpoch } from "./load-store.ts";
import { getParentPath, getSftpAncestorPaths } from "./paths.ts";
import { clearTree, getTree, setExpanded, updateTree } from "./tree-store.ts";

/** The one way to enter a directory of the active session. A cached listing is taken as it is. */
export async function selectDir(path: string): Promise<void> {
  const sessionId = getActiveSessionId();
  if (!sessionId) return;
  const { setCurrentPath, setSelectedFiles } = useSftpStore.getState();
  setCurrentPath(sessionId, path);
  setSelectedFiles(sessionId, []);
  const outcome = hasCompleteListing(sessionId, path) ? "loaded" : await loadDirectory(sessionId, path, true);
  if (outcome === "loaded") await revealInTree(sessionId, path);
  else if (outcome === "missing" && getCurrentPath(sessionId) === path) await leaveMissingDirectory(sessionId, path);
}

export async function goUp(): Promise<void> {
  const sessionId = getActiveSessionId();
  if (sessionId) await selectDir(getParentPath(getCurrentPath(sessionId)));
}

/** More than any real path has. A server may name one with thousands of directories, and each would be listed. */
const MAX_REVEALED_DEPTH = 100;

/** Opens the tree down to the directory. */
export async function revealInTree(sessionId: string, path: string): Promise<void> {
  const ancestors = getSftpAncestorPaths(path);
  if (ancestors.length > MAX_REVEALED_DEPTH) return;
  updateTree(sessionId, ({ expandedDirs }) => ({ expandedDirs: new Set([...expandedDirs, ...ancestors]) }));
  const listAncestor = (ancestor: string, index: number) =>
    isMissingFromCache(sessionId, ancestor, ancestors[index + 1] ?? path)
      ? listForTree(sessionId, ancestor)
      : ensureTreeEntry(sessionId, ancestor);
  await Promise.all(ancestors.map(listAncestor));
}

/** True for a directory that was made after its parent had been listed, as by `mkdir` and `cd` in the terminal. */
const isMissingFromCache = (sessionId: string, parent: string, child: string): boolean =>
  child !== parent &&
  hasCompleteListing(sessionId, parent) &&
  !useSftpStore
    .getState()
    .getFiles(sessionId, parent)
    .some(({ path }) => path === child);

/** The server has changed behind the cache, so none of it is trusted any longer. */
async function leaveMissingDirectory(sessionId: string, path: string): Promise<void> {
  const { clearSessionData, setCurrentPath } = useSftpStore.getState();
  const parent = getParentPath(path);
  notifyLoadFailure(path);
  clearSessionData(sessionId);
  clearTree(sessionId);
  setCurrentPath(sessionId, parent);
  const outcome = await loadDirectory(sessionId, parent, true);
  const hasFailed = outcome !== "loaded" && outcome !== "aborted";
  if (hasFailed && parent !== "/" && getCurrentPath(sessionId) === parent) {
    setCurrentPath(sessionId, "/");
    await loadDirectory(sessionId, "/", true);
  }
  await ensureTreeEntry(sessionId, "/");
}

/** Opens or closes a node of the tree. One that cannot be listed opens without children. */
export async function toggleExpand(sessionId: string, path: string): Promise<void> {
  const { expandedDirs, dirTreeCache, treeLoading } = getTree(sessionId);
  if (expandedDirs.has(path)) return setExpanded(sessionId, path, false);
  if (treeLoading.has(path)) return;
  if (!dirTreeCache.has(path)) {
    const isStale = watchEpoch(sessionId);
    const setLoading = (isLoading: boolean) =>
      updateTree(sessionId, (tree) => ({ treeLoading: withMember(tree.treeLoading, path, isLoading) }));
    setLoading(true);
    await ensureTreeEntry(sessionId, path);
    if (isStale()) return;
    setLoading(false);
  }
  setExpanded(sessionId, path, true);
}
