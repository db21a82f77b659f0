import { randomUUID } from "node:crypto";
import {
  type ConnectionConfig,
  type ConnectionLibrary,
  type ConnectionTrashItem,
  MAX_CONNECTION_NAME_LENGTH,
} from "../../bridge/records/connections.ts";

const RESTORED = " (恢复)";

const CONNECTION_TRASH_RETENTION_MS = 7 * 24 * 60 * 60 * 1000;

export function removeExpiredConnectionTrash(trash: ConnectionTrashItem[], now = Date.now()): ConnectionTrashItem[] {
  return trash.filter((item) => item?.deletedAt > now - CONNECTION_TRASH_RETENTION_MS);
}

/** Takes a folder with everything below it out of the library; nothing when there is no such folder. */
export function takeFolder({ connections, folders }: ConnectionLibrary, rootFolderId: string) {
  if (!folders.some(({ id }) => id === rootFolderId)) return undefined;
  const taken = new Set([rootFolderId]);
  // The set grows while it is walked; a folder that is its own ancestor is met once.
  for (const parentId of taken) {
    for (const folder of folders) if (folder.parentId === parentId) taken.add(folder.id);
  }
  const isInside = ({ folderId }: ConnectionConfig) => folderId !== undefined && taken.has(folderId);
  const item: ConnectionTrashItem = {
    ...newTrashEntry(),
    kind: "folder",
    rootFolderId,
    folders: folders.filter(({ id }) => taken.has(id)),
    connections: connections.filter(isInside),
  };
  const remaining: ConnectionLibrary = {
    folders: folders.filter(({ id }) => !taken.has(id)),
    connections: connections.filter((connection) => !isInside(connection)),
  };
  return { item, remaining };
}

export const trashedConnection = (connection: ConnectionConfig): ConnectionTrashItem => ({
  ...newTrashEntry(),
  kind: "connection",
  connection,
});

const newTrashEntry = () => ({ trashId: randomUUID(), deletedAt: Date.now() });

/** The library with the entry back in it. What has taken an id of the entry meanwhile keeps it. */
export function restoreTrashItem(library: ConnectionLibrary, item: ConnectionTrashItem): ConnectionLibrary {
  const connections = [...library.connections];
  const connectionIds = new Set(connections.map(({ id }) => id));
  const restore = (connection: ConnectionConfig, folderId: string | undefined) => {
    const { sortOrder: _, ...record } = connection;
    const id = freeId(connection.id, connectionIds);
    const name = id === connection.id ? connection.name : restoredName(connection.name);
    connections.push({ ...record, id, name, folderId, updatedAt: Date.now() });
  };

  const liveFolderIds = new Set(library.folders.map(({ id }) => id));
  const ifLive = (id: string | undefined) => (id !== undefined && liveFolderIds.has(id) ? id : undefined);
  if (item.kind === "connection") {
    restore(item.connection, ifLive(item.connection.folderId));
    return { ...library, connections };
  }

  const restoredIds = new Map(item.folders.map(({ id }) => [id, freeId(id, liveFolderIds)]));
  const newPlace = (id: string | undefined) => (id && restoredIds.get(id)) || ifLive(id);
  const folders = item.folders.map(({ sortOrder: _, ...folder }) => ({
    ...folder,
    id: restoredIds.get(folder.id) ?? folder.id,
    parentId: newPlace(folder.parentId ?? undefined) ?? null,
  }));
  for (const connection of item.connections) restore(connection, newPlace(connection.folderId));
  return { connections, folders: [...library.folders, ...folders] };
}

/** A record whose name is longer than the limit would be dropped as damaged. */
const restoredName = (name: string): string =>
  name.slice(0, MAX_CONNECTION_NAME_LENGTH - RESTORED.length).toWellFormed() + RESTORED;

/** The id itself, or a new one when it is taken; either way it is taken from now on. */
function freeId(id: string, taken: Set<string>): string {
  const free = taken.has(id) ? randomUUID() : id;
  taken.add(free);
  return free;
}
