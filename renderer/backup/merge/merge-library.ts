import { isSame } from "../../../bridge/json.ts";
import type { ConnectionConfig, ConnectionFolder, JumpHostConfig } from "../../../bridge/records/connections.ts";
import { redactStoredSecrets } from "../../connections/editor/connection-secrets.ts";
import {
  CONNECTION_FALLBACK_OFFSET,
  type ConnectionTreeState,
  nextContainerOrder,
} from "../../connections/tree/tree-order.ts";
import { generateId } from "../../state/generate-id.ts";
import { type IdMap, type ListMerge, mergeByKey } from "./merge-by-key.ts";

const TOP_LEVEL = "";

/**
 * Where the place of what is added to a folder begins: behind everything that it holds here. The places that the
 * records had in the backup count from there, so that folders and connections stay in their order.
 */
export type FirstFreePlace = (folderId: string) => number;

export function firstFreePlaces(local: ConnectionTreeState): FirstFreePlace {
  const known = new Map<string, number>();
  return (folderId) => {
    const place = known.get(folderId) ?? nextContainerOrder(local, folderId);
    known.set(folderId, place);
    return place;
  };
}

export function mergeFolders(
  local: ConnectionFolder[],
  imported: ConnectionFolder[],
  firstFreePlace: FirstFreePlace,
): ListMerge<ConnectionFolder> {
  const { merge, offer } = mergeByKey(local, ({ parentId, name }) => `${parentId ?? TOP_LEVEL}\0${name}`);
  const byId = new Map(imported.map((folder) => [folder.id, folder]));
  const placeInBackup = new Map(imported.map((folder, index) => [folder, folder.sortOrder ?? index]));

  const place = (folder: ConnectionFolder) => {
    if (merge.idMap.has(folder.id)) return;
    const parentId = merge.idMap.get(folder.parentId ?? TOP_LEVEL) ?? null;
    const placed = { ...folder, parentId };
    const sortOrder = firstFreePlace(parentId ?? TOP_LEVEL) + (placeInBackup.get(folder) ?? 0);
    offer(placed, () => ({ ...placed, id: generateId(), sortOrder }));
  };

  for (const folder of imported) {
    const chain = new Set<ConnectionFolder>();
    let next: ConnectionFolder | undefined = folder;
    while (next && !merge.idMap.has(next.id) && !chain.has(next)) {
      chain.add(next);
      next = byId.get(next.parentId ?? TOP_LEVEL);
    }
    // Where parents form a cycle, the folder that was met twice goes first, and so to the top level.
    if (next) place(next);
    for (const ancestor of [...chain].reverse()) place(ancestor);
  }
  return merge;
}

const connKey = ({ type = "ssh", ...login }: ConnectionConfig): string => `${loginKey(login)}:${type}`;

const loginKey = ({ host = "", port = 22, username = "" }: Partial<JumpHostConfig>): string =>
  `${host}:${port}:${username}`;

/**
 * One login can be saved under several names, each with its own jump hosts or tunnels, and a restore brings all of
 * them. A login that is here already is matched: by the connection of the same name, else by the last one.
 */
function connectionKeyAmong(local: ConnectionConfig[]): (connection: ConnectionConfig) => string {
  const namedKey = (connection: ConnectionConfig) => `${connKey(connection)}\0${connection.name}`;
  const localKeys = new Set(local.map(namedKey));
  const lastByLogin = new Map(local.map((connection) => [connKey(connection), namedKey(connection)]));
  return (connection) => {
    const key = namedKey(connection);
    return localKeys.has(key) ? key : (lastByLogin.get(connKey(connection)) ?? key);
  };
}

/** Maps the ids of imported connections to those of the local ones that they match. */
export function matchConnections(local: ConnectionConfig[], imported: ConnectionConfig[]): IdMap {
  const keyOf = connectionKeyAmong(local);
  const localIds = new Map(local.map((connection) => [keyOf(connection), connection.id]));
  return new Map(imported.map((connection) => [connection.id, localIds.get(keyOf(connection)) ?? connection.id]));
}

export function mergeConnections(
  local: ConnectionConfig[],
  imported: ConnectionConfig[],
  folderIds: IdMap,
  keepSecrets: boolean,
  knownFolderIds: ReadonlySet<string>,
  firstFreePlace: FirstFreePlace,
): ListMerge<ConnectionConfig> {
  const { merge, offer } = mergeByKey(local, connectionKeyAmong(local));
  const now = Date.now();
  let updated = 0;

  for (const [index, connection] of imported.entries()) {
    const folderId = folderIds.get(connection.folderId ?? TOP_LEVEL);
    const place = offer(connection, () => ({
      ...(keepSecrets ? connection : redactStoredSecrets(connection)),
      id: generateId(),
      tunnels: (connection.tunnels ?? []).map((tunnel) => ({ ...tunnel, id: generateId() })),
      folderId,
      sortOrder: firstFreePlace(folderId ?? TOP_LEVEL) + (connection.sortOrder ?? CONNECTION_FALLBACK_OFFSET + index),
      createdAt: now,
      updatedAt: now,
    }));
    const match = place === undefined ? undefined : merge.result[place];
    if (place === undefined || !match) continue;
    const repaired = keepSecrets ? withMissingSecrets(match, connection) : { ...match };
    if (folderId && !knownFolderIds.has(match.folderId ?? TOP_LEVEL)) repaired.folderId = folderId;
    if (isSame(repaired, match)) continue;
    merge.result[place] = repaired;
    updated++;
  }
  return { ...merge, stats: { ...merge.stats, updated } };
}

/**
 * A copy of the local connection that has the imported secrets where it lacks its own, each for the same login: the
 * backup was imported without its password before, or the vault of this computer was lost.
 */
function withMissingSecrets(local: ConnectionConfig, imported: ConnectionConfig): ConnectionConfig {
  const complete = <Login extends JumpHostConfig | ConnectionConfig>(login: Login, other: JumpHostConfig): Login => ({
    ...login,
    ...(!login.password && other.password && { password: other.password }),
    // A passphrase belongs to its key.
    ...(!login.privateKey && other.privateKey && { privateKey: other.privateKey, passphrase: other.passphrase }),
  });
  const isSameLogin = (one: JumpHostConfig, other: JumpHostConfig) =>
    one.authMethod === other.authMethod && loginKey(one) === loginKey(other);

  const completed = isSameLogin(local, imported) ? complete(local, imported) : { ...local };
  const { proxy, proxyJump } = local;
  const proxyPassword = imported.proxy?.password;
  const isSameProxy = isSame({ ...proxy, password: "" }, { ...imported.proxy, password: "" });
  if (proxy && !proxy.password && proxyPassword && isSameProxy) completed.proxy = { ...proxy, password: proxyPassword };
  if (proxyJump) {
    completed.proxyJump = proxyJump.map((hop) => {
      const other = imported.proxyJump?.find((one) => isSameLogin(one, hop));
      return other ? complete(hop, other) : hop;
    });
  }
  return completed;
}
