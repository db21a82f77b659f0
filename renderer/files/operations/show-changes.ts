import type { RemoteFileEntry } from "../../../bridge/records/transfers.ts";
import { followMove } from "../../documents/document-store.ts";
import { getActiveSessionId, getCurrentPath, getSelectedPaths } from "../../remote-fs/active-session.ts";
import { hasListing, patchListing } from "../../remote-fs/listings.ts";
import { loadDir, loadDirForSession } from "../../remote-fs/load-directory.ts";
import { useLoadStore } from "../../remote-fs/load-store.ts";
import { selectDir } from "../../remote-fs/navigation.ts";
import { basename, getParentPath, isInside } from "../../remote-fs/paths.ts";
import { getTree, updateTree } from "../../remote-fs/tree-store.ts";
import { withoutKeys } from "../../state/map-updates.ts";
import { isKeyOfSession, listingKey } from "../../state/remote-files.ts";
import { useSftpStore } from "../../state/sftp-store.ts";
import { setActiveFilePath, setActiveTreePath, usePanelStore } from "../panel-store.ts";
import { patchSearchResults, useSearchStore } from "../search.ts";
import { getSortedFiles, indexOfPath } from "../shown-files.ts";

/*
 * The panel trusts what it has cached, so every operation says here what it has changed on the server. The views follow
 * at once; `reloadDirectories` then brings what only the server knows.
 */

export const isWithin = (path: string, root: string): boolean => path === root || isInside(path, root);
const isShown = (sessionId: string): boolean => sessionId === getActiveSessionId();

export const parentsOf = (paths: readonly string[]): string[] => [...new Set(paths.map(getParentPath))];

/** Entries have come to their paths, in place of whatever was there. */
export function showCreated(sessionId: string, entries: readonly RemoteFileEntry[]): void {
  const newest = new Map(entries.map((entry) => [entry.path, entry]));
  /** Only a listing tells the names of owners and groups. */
  const update = (shown: RemoteFileEntry) => {
    const { owner, group } = shown;
    const entry = newest.get(shown.path);
    return entry ? { ...entry, owner, group } : shown;
  };
  for (const [parent, created] of Map.groupBy(entries, ({ path }) => getParentPath(path))) {
    patchListing(sessionId, parent, (listing) => {
      const known = new Set(listing.map(({ path }) => path));
      return [...listing.map(update), ...created.filter(({ path }) => !known.has(path))];
    });
  }
  if (isShown(sessionId)) patchSearchResults((results) => results.map(update));
  distrustListings(
    sessionId,
    entries.map(({ path }) => path),
  );
}

/**
 * Call it before an entry is created or renamed. The function returned moves the focus to that entry, wherever it was
 * sorted, unless the user has moved to another one or selected more by then.
 */
export function rememberPlace(sessionId: string): (newPath: string) => void {
  const place = usePanelStore.getState().activeFilePath;
  const selectedCount = getSelectedPaths(sessionId).length;
  return (newPath) => {
    const isInPlace = [place, newPath].includes(usePanelStore.getState().activeFilePath);
    const hasSelectedMore = getSelectedPaths(sessionId).length > Math.max(selectedCount, 1);
    if (!isInPlace || hasSelectedMore || !isShown(sessionId) || indexOfPath(getSortedFiles(), newPath) < 0) return;
    useSftpStore.getState().setSelectedFiles(sessionId, [newPath]);
    usePanelStore.setState({ activeFilePath: newPath, wantedPath: newPath });
  };
}

/** The path itself or its nearest ancestor that is one of the paths. */
function rootOf(path: string, paths: { has(path: string): boolean }): string | undefined {
  let root = path;
  while (!paths.has(root)) {
    if (root === "/") return undefined;
    root = getParentPath(root);
  }
  return root;
}

/** All at once: to go through a long list for each of its entries would hold up the window. */
export function showMoved(sessionId: string, moves: readonly { path: string; target?: string }[]): void {
  const newPaths = new Map(moves.flatMap(({ path, target = path }) => (target === path ? [] : [[path, target]])));
  if (newPaths.size === 0) return;
  // The core tells of each move that it knows to have succeeded, but not of one whose answer was lost.
  for (const [oldPath, newPath] of newPaths) followMove(sessionId, oldPath, newPath);
  const { getFiles, setSelectedFiles } = useSftpStore.getState();
  const follow = (path: string) => {
    const root = rootOf(path, newPaths);
    return root === undefined ? path : newPaths.get(root) + path.slice(root.length);
  };
  const isSearching = isShown(sessionId) && useSearchStore.getState().searchResults !== null;
  const staysInList = (path: string) => isSearching || getParentPath(path) === getParentPath(follow(path));
  const selected = getSelectedPaths(sessionId);

  const parents = parentsOf([...newPaths.keys()]);
  const moved = parents.flatMap((parent) => getFiles(sessionId, parent).filter(({ path }) => newPaths.has(path)));
  for (const parent of parents) {
    patchListing(sessionId, parent, (listing) => listing.filter(({ path }) => !newPaths.has(path)));
  }
  const followEntry = (entry: RemoteFileEntry) => {
    const path = follow(entry.path);
    return { ...entry, path, name: basename(path) };
  };
  showCreated(sessionId, moved.map(followEntry));
  forgetListings(sessionId, (path) => rootOf(path, newPaths) !== undefined);
  setSelectedFiles(sessionId, selected.filter((path) => !newPaths.has(path) || staysInList(path)).map(follow));
  if (isShown(sessionId)) {
    const { activeFilePath, activeTreePath } = usePanelStore.getState();
    // At once, or a long list would lose the focus with the row of the old name, and give it to the first one.
    if (activeFilePath && newPaths.has(activeFilePath) && staysInList(activeFilePath)) {
      const newPath = follow(activeFilePath);
      usePanelStore.setState({ activeFilePath: newPath, wantedPath: newPath });
    }
    setActiveTreePath(follow(activeTreePath));
    const targets = new Set(newPaths.values());
    patchSearchResults((results) => results.filter(({ path }) => rootOf(path, targets) === undefined).map(followEntry));
  }
  const currentPath = getCurrentPath(sessionId);
  const followed = follow(currentPath);
  if (followed !== currentPath) void enter(sessionId, followed);
}

/** When the current directory has gone with them, the panel moves to its nearest ancestor that is left. */
export async function showRemoved(sessionId: string, paths: readonly string[]): Promise<void> {
  const removed = new Set(paths);
  const isGone = (path: string): boolean => path !== "/" && (removed.has(path) || isGone(getParentPath(path)));

  if (isShown(sessionId)) moveTabStopAway(isGone);
  for (const parent of parentsOf(paths)) {
    patchListing(sessionId, parent, (listing) => listing.filter(({ path }) => !removed.has(path)));
  }
  forgetListings(sessionId, isGone);
  useSftpStore.getState().setSelectedFiles(
    sessionId,
    getSelectedPaths(sessionId).filter((path) => !isGone(path)),
  );
  if (isShown(sessionId)) patchSearchResults((results) => results.filter(({ path }) => !isGone(path)));

  let remaining = getCurrentPath(sessionId);
  while (isGone(remaining)) remaining = getParentPath(remaining);
  if (remaining !== getCurrentPath(sessionId)) await enter(sessionId, remaining);
}

/** Moves the focus to the next remaining entry, not to the top of the list. */
function moveTabStopAway(isGone: (path: string) => boolean): void {
  const files = getSortedFiles();
  const activeIndex = indexOfPath(files, usePanelStore.getState().activeFilePath);
  if (activeIndex < 0) return;
  const stays = ({ path }: RemoteFileEntry) => !isGone(path);
  setActiveFilePath((files.slice(activeIndex).find(stays) ?? files.findLast(stays))?.path ?? null);
}

async function enter(sessionId: string, path: string): Promise<void> {
  if (isShown(sessionId)) await selectDir(path);
  else useSftpStore.getState().setCurrentPath(sessionId, path);
}

/** Anything below these paths may have changed: each directory there is listed again when it is next entered. */
export function distrustListings(sessionId: string, roots: readonly string[]): void {
  const prefixLength = listingKey(sessionId, "").length;
  useSftpStore.setState(({ fileCache, incompleteListings }) => {
    const affected = fileCache
      .keys()
      .filter((key) => isKeyOfSession(sessionId, key) && roots.some((root) => isWithin(key.slice(prefixLength), root)));
    return { incompleteListings: new Set([...incompleteListings, ...affected]) };
  });
}

/** A directory of the same name may be made later, and must not show the old one's entries. */
function forgetListings(sessionId: string, isGone: (path: string) => boolean): void {
  const prefixLength = listingKey(sessionId, "").length;
  useSftpStore.setState(({ fileCache }) => ({
    fileCache: withoutKeys(fileCache, (key) => isKeyOfSession(sessionId, key) && isGone(key.slice(prefixLength))),
  }));
  updateTree(sessionId, ({ dirTreeCache, expandedDirs }) => ({
    dirTreeCache: withoutKeys(dirTreeCache, isGone),
    expandedDirs: new Set(expandedDirs.values().filter((path) => !isGone(path))),
  }));
}

/** Lists again those of the directories that the list or the tree holds. Never rejects. */
export async function reloadDirectories(sessionId: string, directories: readonly string[]): Promise<void> {
  const isHeld = (path: string) => hasListing(sessionId, path) || getTree(sessionId).dirTreeCache.has(path);
  await Promise.all([...new Set(directories)].filter(isHeld).map((path) => reload(sessionId, path)));
}

/** Call this after a change of attributes. Reloads all that shows one of the paths, search results too. */
export async function reloadEntries(sessionId: string, paths: readonly string[]): Promise<void> {
  const directories = new Set([getCurrentPath(sessionId), ...parentsOf(paths)]);
  await Promise.all(directories.values().map((path) => reload(sessionId, path)));
  if (!isShown(sessionId)) return;
  const { getFiles } = useSftpStore.getState();
  patchSearchResults((results) =>
    results.map((hit) => getFiles(sessionId, getParentPath(hit.path)).find(({ path }) => path === hit.path) ?? hit),
  );
}

async function reload(sessionId: string, path: string): Promise<void> {
  // A load in flight would be shared, but it may have read the directory before the change.
  const isLoading = useLoadStore.getState().loadingDirectories.has(listingKey(sessionId, path));
  if (isLoading) await loadDirForSession(sessionId, path);
  if (isShown(sessionId) && path === getCurrentPath(sessionId)) await loadDir(path);
  else await loadDirForSession(sessionId, path);
}
