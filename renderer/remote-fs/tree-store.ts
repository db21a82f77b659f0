import { create } from "zustand";
import type { RemoteFileEntry } from "../../bridge/records/transfers.ts";
import { withMember, withoutKey } from "../state/map-updates.ts";
import { onLinkLost, onSessionReleased } from "../state/session-lifecycle.ts";

export interface DirectoryTree {
  /** The subdirectories of each directory that was listed to its end, in listing order. */
  dirTreeCache: ReadonlyMap<string, readonly RemoteFileEntry[]>;
  expandedDirs: ReadonlySet<string>;
  /** Nodes that are being listed because the user opened them. */
  treeLoading: ReadonlySet<string>;
}

const NEW_TREE: DirectoryTree = { dirTreeCache: new Map(), expandedDirs: new Set(["/"]), treeLoading: new Set() };

/** Each session's directory tree. It stays while another session is shown, and while the panel is hidden. */
const useTreeStore = create<{ trees: ReadonlyMap<string, DirectoryTree> }>(() => ({ trees: new Map() }));

export const hasTree = (sessionId: string): boolean => useTreeStore.getState().trees.has(sessionId);
export const getTree = (sessionId: string): DirectoryTree => useTreeStore.getState().trees.get(sessionId) ?? NEW_TREE;
export const useTree = (sessionId: string): DirectoryTree =>
  useTreeStore(({ trees }) => trees.get(sessionId) ?? NEW_TREE);

export function updateTree(sessionId: string, change: (tree: DirectoryTree) => Partial<DirectoryTree>): void {
  const tree = getTree(sessionId);
  useTreeStore.setState(({ trees }) => ({ trees: new Map(trees).set(sessionId, { ...tree, ...change(tree) }) }));
}

export const isDirectory = (entry: RemoteFileEntry): boolean => entry.type === "directory";

/** Takes the subdirectories out of a directory's listing. */
export function setTreeEntry(sessionId: string, path: string, listing: readonly RemoteFileEntry[]): void {
  updateTree(sessionId, (tree) => ({
    dirTreeCache: new Map(tree.dirTreeCache).set(path, listing.filter(isDirectory)),
  }));
}

export function setExpanded(sessionId: string, path: string, isOpen: boolean): void {
  updateTree(sessionId, (tree) => ({ expandedDirs: withMember(tree.expandedDirs, path, isOpen) }));
}

export function clearTree(sessionId: string): void {
  useTreeStore.setState(({ trees }) => ({ trees: withoutKey(trees, sessionId) }));
}

onLinkLost(clearTree);
onSessionReleased(clearTree);
