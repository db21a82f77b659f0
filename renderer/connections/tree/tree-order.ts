import type { ConnectionConfig, ConnectionFolder } from "../../../bridge/records/connections.ts";

/** The container that holds what lies in no folder. */
export const ROOT_CONTAINER = "";
/** A connection that was never given an order comes after every node that was. */
export const CONNECTION_FALLBACK_OFFSET = 1_000_000;
export const MAX_FOLDER_DEPTH = 3;

/** The library as it is stored: two flat lists, in which the place of a record is its order until it gets one. */
export interface ConnectionTreeState {
  folders: ConnectionFolder[];
  connections: ConnectionConfig[];
}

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

/** For one container; who needs several sorts them all at once. */
export const sortContainerNodes = (state: ConnectionTreeState, containerId: string): TreeNode[] =>
  sortContainers(state).get(containerId) ?? [];

/** The order of a node that is added at the end of a container. */
export function nextContainerOrder(state: ConnectionTreeState, containerId: string): number {
  const entries = containerEntries(state).get(containerId) ?? [];
  return entries.reduce((next, { order }) => Math.max(next, order + 1), 0);
}

/** Moves one folder or connection and numbers the containers that it leaves and enters anew. */
export function moveTreeNode(
  state: ConnectionTreeState,
  source: TreeNodeRef,
  target: TreeNodeRef | undefined,
  position: TreeMovePosition,
  maxDepth: number,
  updatedAt?: number,
): TreeMoveResult {
  const { folders } = state;
  const node = findNode(state, source);
  const container = resolveTargetContainer(state, target, position);
  if (!node || container === undefined) return { ok: false, code: "not-found" };
  if (node.kind === "folder" && container !== ROOT_CONTAINER) {
    if (isConnectionFolderDescendant(folders, source.id, container)) return { ok: false, code: "own-subtree" };
  }
  if (node.kind === "folder") {
    const depth = getConnectionFolderDepth(folders, container) + getFolderSubtreeHeight(folders, source.id);
    if (depth > maxDepth) return { ok: false, code: "max-depth" };
  }

  const siblings = sortContainerNodes(state, container).filter((sibling) => !isNode(sibling, source));
  let place = siblings.length;
  if (position === "before" || position === "after") {
    const neighbour = siblings.findIndex((sibling) => target && isNode(sibling, target));
    if (neighbour < 0) return { ok: false, code: "not-found" };
    place = position === "after" ? neighbour + 1 : neighbour;
  }
  const moved = putInContainer(node, container);
  siblings.splice(place, 0, moved);

  const formerContainer = containerOf(node, folderIds(folders));
  let result = applyContainerOrder(replaceNode(state, moved), siblings, updatedAt);
  if (formerContainer !== container) {
    result = applyContainerOrder(result, sortContainerNodes(result, formerContainer), updatedAt);
  }
  return { ok: true, state: result };
}

/** How many folders lie on the way up from a folder, itself included; 0 for the root. */
export function getConnectionFolderDepth(folders: ConnectionFolder[], folderId: string | undefined): number {
  return getConnectionFolderAncestors(folders, folderId).length;
}

/** How many levels of folders there are from a folder down, itself included. */
export function getFolderSubtreeHeight(folders: ConnectionFolder[], folderId: string): number {
  const visited = new Set<string>();
  const heightOf = (id: string): number => {
    if (visited.has(id)) return 0;
    visited.add(id);
    return 1 + Math.max(0, ...folders.filter(({ parentId }) => parentId === id).map((child) => heightOf(child.id)));
  };
  return heightOf(folderId);
}

/** Whether a folder is the other one or lies somewhere below it. */
export function isConnectionFolderDescendant(
  folders: ConnectionFolder[],
  ancestorId: string,
  descendantId: string,
): boolean {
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

const folderIds = (folders: ConnectionFolder[]): Set<string> => new Set(folders.map(({ id }) => id));

const isNode = (node: TreeNode, { kind, id }: TreeNodeRef): boolean => node.kind === kind && node.value.id === id;

/** A record whose folder no longer exists lies in the root. */
function containerOf({ kind, value }: TreeNode, existing: Set<string>): string {
  const id = kind === "folder" ? value.parentId : value.folderId;
  return id && existing.has(id) ? id : ROOT_CONTAINER;
}

function containerEntries({ folders, connections }: ConnectionTreeState) {
  const existing = folderIds(folders);
  const entry = (node: TreeNode, fallback: number) => ({ node, order: node.value.sortOrder ?? fallback, fallback });
  const entries = [
    ...folders.map((value, index) => entry({ kind: "folder", value }, index)),
    ...connections.map((value, index) => entry({ kind: "connection", value }, CONNECTION_FALLBACK_OFFSET + index)),
  ];
  return Map.groupBy(entries, ({ node }) => containerOf(node, existing));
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
  if (position === "before" || position === "after") return node && containerOf(node, folderIds(state.folders));
  return node?.kind === "folder" ? node.value.id : undefined;
}

function putInContainer(node: TreeNode, container: string): TreeNode {
  if (node.kind === "folder") return { ...node, value: { ...node.value, parentId: container || null } };
  const { folderId: _, ...connection } = node.value;
  return { ...node, value: container ? { ...connection, folderId: container } : connection };
}

function replaceNode({ folders, connections }: ConnectionTreeState, { kind, value }: TreeNode): ConnectionTreeState {
  const replace = <Item extends { id: string }>(items: Item[], changed: Item) =>
    items.map((item) => (item.id === changed.id ? changed : item));
  if (kind === "folder") return { folders: replace(folders, value), connections };
  return { folders, connections: replace(connections, value) };
}

/** Numbers the nodes from 0 in the order given. With a time, every connection among them carries it. */
function applyContainerOrder(state: ConnectionTreeState, nodes: TreeNode[], updatedAt?: number): ConnectionTreeState {
  const places = { folder: new Map<string, number>(), connection: new Map<string, number>() };
  for (const [place, { kind, value }] of nodes.entries()) places[kind].set(value.id, place);
  return {
    folders: state.folders.map((folder) => {
      const sortOrder = places.folder.get(folder.id);
      return sortOrder === undefined || sortOrder === folder.sortOrder ? folder : { ...folder, sortOrder };
    }),
    connections: state.connections.map((connection) => {
      const sortOrder = places.connection.get(connection.id);
      if (sortOrder === undefined) return connection;
      if (updatedAt !== undefined) return { ...connection, sortOrder, updatedAt };
      return sortOrder === connection.sortOrder ? connection : { ...connection, sortOrder };
    }),
  };
}
