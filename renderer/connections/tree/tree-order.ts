import type { ConnectionConfig, ConnectionFolder, ConnectionLibrary } from "../../../bridge/records/connections.ts";

/** The container that holds what lies in no folder. */
export const ROOT_CONTAINER = "";
/** A connection that was never given an order comes after every node that was. */
export const CONNECTION_FALLBACK_OFFSET = 1_000_000;
export const MAX_FOLDER_DEPTH = 3;

/** The tree as it is stored: two flat lists, in which the place of a record is its order until it gets one. */
export type ConnectionTreeState = ConnectionLibrary;

/** A folder and a connection may share an id. */
export interface TreeNodeRef {
  kind: "folder" | "connection";
  id: string;
}

export type TreeNode = { kind: "folder"; value: ConnectionFolder } | { kind: "connection"; value: ConnectionConfig };

/** Beside the target, or as the last in it; "end" without a target is the end of the root. */
export type TreeMovePosition = "before" | "after" | "into" | "end";

export type TreeMoveResult =
  | { ok: true; state: ConnectionTreeState }
  | { ok: false; code: "not-found" | "own-subtree" | "max-depth" | "target-selected" };

/** Every container that is not empty, with what lies directly in it, in the order in which it is shown. */
export function sortContainers(state: ConnectionTreeState): Map<string, TreeNode[]> {
  const containers = new Map<string, TreeNode[]>();
  for (const [id, entries] of containerEntries(state)) {
    entries.sort((one, other) => one.order - other.order || one.fallback - other.fallback);
    containers.set(
      id,
      entries.map(({ node }) => node),
    );
  }
  return containers;
}

/** Sorts a single container. To sort several, use `sortContainers`. */
export const sortContainerNodes = (state: ConnectionTreeState, containerId: string): TreeNode[] =>
  sortContainers(state).get(containerId) ?? [];

/** The order of a node that is added at the end of a container. */
export function nextContainerOrder(state: ConnectionTreeState, containerId: string): number {
  const entries = containerEntries(state).get(containerId) ?? [];
  return entries.reduce((next, { order }) => Math.max(next, order + 1), 0);
}

/** Moves one folder or connection, and renumbers the containers that it leaves and enters. */
export function moveTreeNode(
  state: ConnectionTreeState,
  source: TreeNodeRef,
  target: TreeNodeRef | undefined,
  position: TreeMovePosition,
  maxDepth: number,
  updatedAt?: number,
): TreeMoveResult {
  const node = findNode(state, source);
  return moveRun(state, node ? [node] : [], target, position, maxDepth, updatedAt);
}

/**
 * Moves several nodes, which arrive one after the other in the order in which they are shown; all of them or none. What
 * lies in a moved folder goes with it, but a connection that is named itself leaves that folder and follows it.
 */
export function moveTreeNodes(
  state: ConnectionTreeState,
  sources: readonly TreeNodeRef[],
  target: TreeNodeRef | undefined,
  position: TreeMovePosition,
  maxDepth: number,
  updatedAt?: number,
): TreeMoveResult {
  const named = idsByKind(sources);
  if (target && named[target.kind].has(target.id)) return { ok: false, code: "target-selected" };
  const liesInNamed = ({ id }: ConnectionFolder) =>
    getConnectionFolderAncestors(state.folders, id).some((ancestor) => ancestor !== id && named.folder.has(ancestor));
  const nodes = collectNodesInDisplayOrder(state).filter(
    (node) => named[node.kind].has(node.value.id) && !(node.kind === "folder" && liesInNamed(node.value)),
  );
  return moveRun(state, nodes, target, position, maxDepth, updatedAt);
}

function moveRun(
  state: ConnectionTreeState,
  nodes: TreeNode[],
  target: TreeNodeRef | undefined,
  position: TreeMovePosition,
  maxDepth: number,
  updatedAt?: number,
): TreeMoveResult {
  const container = resolveTargetContainer(state, target, position);
  if (nodes.length === 0 || container === undefined) return { ok: false, code: "not-found" };
  for (const { kind, value } of nodes) {
    const code = kind === "folder" && refuseFolder(state.folders, value.id, container, maxDepth);
    if (code) return { ok: false, code };
  }

  const moved = idsByKind(nodes.map(({ kind, value }) => ({ kind, id: value.id })));
  const containers = sortContainers(state);
  const remainingIn = (id: string) =>
    (containers.get(id) ?? []).filter(({ kind, value }) => !moved[kind].has(value.id));

  const siblings = remainingIn(container);
  let place = siblings.length;
  if (position === "before" || position === "after") {
    const neighbour = siblings.findIndex(({ kind, value }) => kind === target?.kind && value.id === target.id);
    if (neighbour < 0) return { ok: false, code: "not-found" };
    place = position === "after" ? neighbour + 1 : neighbour;
  }
  siblings.splice(place, 0, ...nodes.map((node) => putInContainer(node, container)));

  const byId = foldersById(state.folders);
  const left = new Set(nodes.map((node) => containerOf(node, byId)));
  left.delete(container);
  return { ok: true, state: applyContainerOrder(state, [siblings, ...[...left].map(remainingIn)], updatedAt) };
}

/** Why a folder can't go into a container; nothing when it can. */
function refuseFolder(folders: ConnectionFolder[], folderId: string, container: string, maxDepth: number) {
  if (container !== ROOT_CONTAINER && isConnectionFolderDescendant(folders, folderId, container)) return "own-subtree";
  const depth = getConnectionFolderDepth(folders, container) + getFolderSubtreeHeight(folders, folderId);
  return depth > maxDepth ? "max-depth" : undefined;
}

/** Every node, each folder followed by what lies in it. */
export function collectNodesInDisplayOrder(state: ConnectionTreeState): TreeNode[] {
  const containers = sortContainers(state);
  const nodesIn = (container: string): TreeNode[] =>
    (containers.get(container) ?? []).flatMap((node) =>
      node.kind === "folder" ? [node, ...nodesIn(node.value.id)] : [node],
    );
  return nodesIn(ROOT_CONTAINER);
}

/** The folder and all folders below it. */
function collectConnectionFolderIds(folders: ConnectionFolder[], folderId: string): Set<string> {
  const ids = new Set([folderId]);
  // The set grows while it is walked; a folder that is its own ancestor is met once.
  for (const parentId of ids) for (const folder of folders) if (folder.parentId === parentId) ids.add(folder.id);
  return ids;
}

/** The connections in the folder and in all folders below it, in the order given. */
export function collectFolderConnections(
  folders: ConnectionFolder[],
  connections: ConnectionConfig[],
  folderId: string,
): ConnectionConfig[] {
  const ids = collectConnectionFolderIds(folders, folderId);
  return connections.filter((connection) => connection.folderId && ids.has(connection.folderId));
}

/** How many folders lie on the way up from a folder, itself included; 0 for the root. */
export function getConnectionFolderDepth(folders: ConnectionFolder[], folderId: string | undefined): number {
  return getConnectionFolderAncestors(folders, folderId).length;
}

/** How many levels of folders there are from a folder down, itself included. */
function getFolderSubtreeHeight(folders: ConnectionFolder[], folderId: string): number {
  const visited = new Set<string>();
  const heightOf = (id: string): number => {
    if (visited.has(id)) return 0;
    visited.add(id);
    return 1 + Math.max(0, ...folders.filter(({ parentId }) => parentId === id).map((child) => heightOf(child.id)));
  };
  return heightOf(folderId);
}

/** Whether a folder is the other one or lies somewhere below it. */
function isConnectionFolderDescendant(folders: ConnectionFolder[], ancestorId: string, descendantId: string): boolean {
  return getConnectionFolderAncestors(folders, descendantId).includes(ancestorId);
}

/** The ids on the way from the top down to a folder, itself included. Each counts once, should parents form a ring. */
export function getConnectionFolderAncestors(folders: ConnectionFolder[], folderId: string | undefined): string[] {
  const ids = new Set<string>();
  let id: string | null | undefined = folderId;
  while (id && !ids.has(id)) {
    ids.add(id);
    id = folders.find((folder) => folder.id === id)?.parentId;
  }
  return [...ids].reverse();
}

/** The names on the way from the top down to a folder. */
export function getConnectionFolderPath(
  folders: ConnectionFolder[],
  folderId: string | undefined,
  separator = " / ",
): string {
  const ids = getConnectionFolderAncestors(folders, folderId);
  return ids.flatMap((id) => folders.find((folder) => folder.id === id)?.name ?? []).join(separator);
}

const foldersById = (folders: ConnectionFolder[]) => new Map(folders.map((folder) => [folder.id, folder]));

const idsByKind = (refs: readonly TreeNodeRef[]) => ({
  folder: new Set(refs.flatMap(({ kind, id }) => (kind === "folder" ? id : []))),
  connection: new Set(refs.flatMap(({ kind, id }) => (kind === "connection" ? id : []))),
});

/** A node whose folder is missing, or is part of a cycle, is shown in the root, so that nothing is ever hidden. */
function containerOf({ kind, value }: TreeNode, folders: ReadonlyMap<string, ConnectionFolder>): string {
  const id = kind === "folder" ? value.parentId : value.folderId;
  const isReachable = id && folders.has(id) && !(kind === "folder" && liesInItself(value, folders));
  return isReachable ? id : ROOT_CONTAINER;
}

/** Two windows can each have put one folder into the other's. */
function liesInItself(folder: ConnectionFolder, folders: ReadonlyMap<string, ConnectionFolder>): boolean {
  const passed = new Set<string>();
  let parentId = folder.parentId;
  while (parentId && !passed.has(parentId)) {
    passed.add(parentId);
    parentId = folders.get(parentId)?.parentId ?? null;
  }
  return passed.has(folder.id);
}

function containerEntries({ folders, connections }: ConnectionTreeState) {
  const byId = foldersById(folders);
  const entry = (node: TreeNode, fallback: number) => ({ node, order: node.value.sortOrder ?? fallback, fallback });
  const entries = [
    ...folders.map((value, index) => entry({ kind: "folder", value }, index)),
    ...connections.map((value, index) => entry({ kind: "connection", value }, CONNECTION_FALLBACK_OFFSET + index)),
  ];
  return Map.groupBy(entries, ({ node }) => containerOf(node, byId));
}

function findNode({ folders, connections }: ConnectionTreeState, { kind, id }: TreeNodeRef): TreeNode | undefined {
  if (kind === "folder") {
    const value = folders.find((folder) => folder.id === id);
    return value && { kind, value };
  }
  const value = connections.find((connection) => connection.id === id);
  return value && { kind, value };
}

/** The container that a move leads to; none when there is nothing at the place named. */
function resolveTargetContainer(
  state: ConnectionTreeState,
  target: TreeNodeRef | undefined,
  position: TreeMovePosition,
): string | undefined {
  if (!target) return position === "end" ? ROOT_CONTAINER : undefined;
  const node = findNode(state, target);
  if (position === "before" || position === "after") return node && containerOf(node, foldersById(state.folders));
  return node?.kind === "folder" ? node.value.id : undefined;
}

function putInContainer(node: TreeNode, container: string): TreeNode {
  if (node.kind === "folder") return { ...node, value: { ...node.value, parentId: container || null } };
  const { folderId: _, ...connection } = node.value;
  return { ...node, value: container ? { ...connection, folderId: container } : connection };
}

/**
 * Puts the nodes of each list in the place of the records that they came from, numbered from 0 in the order given. With
 * a time, every connection among them carries it.
 */
function applyContainerOrder(state: ConnectionTreeState, lists: TreeNode[][], updatedAt?: number): ConnectionTreeState {
  const folders = new Map<string, ConnectionFolder>();
  const connections = new Map<string, ConnectionConfig>();
  for (const nodes of lists) {
    for (const [sortOrder, { kind, value }] of nodes.entries()) {
      if (kind === "folder") folders.set(value.id, value.sortOrder === sortOrder ? value : { ...value, sortOrder });
      else if (updatedAt !== undefined) connections.set(value.id, { ...value, sortOrder, updatedAt });
      else connections.set(value.id, value.sortOrder === sortOrder ? value : { ...value, sortOrder });
    }
  }
  return {
    folders: state.folders.map((folder) => folders.get(folder.id) ?? folder),
    connections: state.connections.map((connection) => connections.get(connection.id) ?? connection),
  };
}
