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

/** An entry like the given one has come to `path`, in place of whatever was there. */
export function showCreated(sessionId: string, path: string, like: RemoteFileEntry): void {
  const entry = { ...like, name: basename(path), path };
  patchListing(sessionId, getParentPath(path), (listing) => [...listing.filter((it) => it.path !== path), entry]);
  distrustListings(sessionId, [path]);
}

/**
 * Call it before an entry is created or renamed. The function returned moves the focus to that entry, wherever it was
 * sorted, unless the user has moved to another one by then.
 */
export function rememberPlace(sessionId: string): (newPath: string) => void {
  const place = usePanelStore.getState().activeFilePath;
  return (newPath) => {
    const isInPlace = [place, newPath].includes(usePanelStore.getState().activeFilePath);
    if (!isInPlace || !isShown(sessionId) || indexOfPath(getSortedFiles(), newPath) < 0) return;
    useSftpStore.getState().setSelectedFiles(sessionId, [newPath]);
    usePanelStore.setState({ activeFilePath: newPath, wantedPath: newPath });
  };
}

export function showMoved(sessionId: string, oldPath: string, newPath: string): void {
  if (oldPath === newPath) return;
  // The core tells of each move that it knows to have succeeded, but not of one whose answer was lost.
  followMove(sessionId, oldPath, newPath);
  const { getFiles, setSelectedFiles } = useSftpStore.getState();
  const follow = (path: string) => (isWithin(path, oldPath) ? newPath + path.slice(oldPath.length) : path);
  const oldParent = getParentPath(oldPath);
  const entry = getFiles(sessionId, oldParent).find(({ path }) => path === oldPath);
  const isSearching = isShown(sessionId) && useSearchStore.getState().searchResults !== null;
  const staysInList = isSearching || oldParent === getParentPath(newPath);
  const selected = getSelectedPaths(sessionId);

  patchListing(sessionId, oldParent, (listing) => listing.filter(({ path }) => path !== oldPath));
  if (entry) showCreated(sessionId, newPath, entry);
  forgetListings(sessionId, (path) => isWithin(path, oldPath));
  setSelectedFiles(sessionId, staysInList ? selected.map(follow) : selected.filter((path) => path !== oldPath));
  if (isShown(sessionId)) {
    // At once, or a long list would lose the focus with the row of the old name, and give it to the first one.
    if (staysInList && usePanelStore.getState().activeFilePath === oldPath) {
      usePanelStore.setState({ activeFilePath: newPath, wantedPath: newPath });
    }
    setActiveTreePath(follow(usePanelStore.getState().activeTreePath));
    patchSearchResults((results) =>
      results
        .filter(({ path }) => !isWithin(path, newPath))
        .map((hit) => ({ ...hit, path: follow(hit.path), name: basename(follow(hit.path)) })),
    );
  }
  const currentPath = getCurrentPath(sessionId);
  if (isWithin(currentPath, oldPath)) void enter(sessionId, follow(currentPath));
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
