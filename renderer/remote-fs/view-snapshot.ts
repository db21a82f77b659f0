import type { RemoteFileEntry } from "../../bridge/records/transfers.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { clearTree, getTree, hasTree, updateTree } from "./tree-store.ts";

export interface PathEntries {
  path: string;
  files: RemoteFileEntry[];
}

/** A session's directory and tree as plain data, small enough to travel with its tab. */
export interface SftpViewSnapshot {
  selectedDir?: string;
  dirTreeCache: PathEntries[];
  expandedDirs: string[];
}

export const SFTP_SNAPSHOT_LIMITS = {
  cachePaths: 3,
  filesPerPath: 1000,
  treePaths: 16,
  treeFilesPerPath: 200,
  expandedDirs: 128,
  selectedFiles: 1000,
} as const;

/** A directory with too many entries is left out and so listed again: cut short, it would pass for the whole. */
export function limitPathEntries(
  entries: readonly { path: string; files?: readonly RemoteFileEntry[] }[] | undefined,
  maxPaths: number,
  maxFiles: number,
): PathEntries[] {
  return (entries ?? [])
    .filter(({ files = [] }) => files.length <= maxFiles)
    .slice(0, maxPaths)
    .map(({ path, files = [] }) => ({ path, files: [...files] }));
}

/** A copy within the limits. */
export function cloneViewSnapshot(view: {
  selectedDir?: string;
  dirTreeCache?: Parameters<typeof limitPathEntries>[0];
  expandedDirs?: readonly string[];
}): SftpViewSnapshot {
  const { treePaths, treeFilesPerPath, expandedDirs } = SFTP_SNAPSHOT_LIMITS;
  return {
    selectedDir: view.selectedDir,
    dirTreeCache: limitPathEntries(view.dirTreeCache, treePaths, treeFilesPerPath),
    expandedDirs: (view.expandedDirs ?? []).slice(0, expandedDirs),
  };
}

export function getSftpViewSnapshot(sessionId: string): SftpViewSnapshot | undefined {
  if (!hasTree(sessionId)) return undefined;
  const { dirTreeCache, expandedDirs } = getTree(sessionId);
  return cloneViewSnapshot({
    selectedDir: useSftpStore.getState().currentPaths.get(sessionId),
    dirTreeCache: Array.from(dirTreeCache, ([path, files]) => ({ path, files })),
    expandedDirs: [...expandedDirs],
  });
}

/**
 * Makes a snapshot the session's view; an empty one changes nothing. What it lacks is listed when the view is shown.
 */
export function rememberSftpViewSnapshot(sessionId: string, view: Partial<SftpViewSnapshot>): void {
  const { selectedDir, dirTreeCache, expandedDirs } = cloneViewSnapshot(view);
  if (!selectedDir && dirTreeCache.length === 0 && expandedDirs.length === 0) return;
  if (selectedDir) useSftpStore.getState().setCurrentPath(sessionId, selectedDir);
  updateTree(sessionId, () => ({
    dirTreeCache: new Map(dirTreeCache.map(({ path, files }) => [path, files])),
    expandedDirs: new Set(expandedDirs.length > 0 ? expandedDirs : ["/"]),
  }));
}

export { clearTree as clearSftpSnapshot };
