import type { ConnectionTrashItem } from "../../../bridge/records/connections.ts";
import { connectionMatchesSearch, getFolderPath, searchTerms } from "../tree/tree-search.ts";

/** Whether a deleted connection has all words of the query, or a deleted folder the query in its names or contents. */
export function matchesTrashSearch(item: ConnectionTrashItem, query: string): boolean {
  const terms = searchTerms(query);
  if (item.kind === "connection") return connectionMatchesSearch(item.connection, "", terms);
  const { folders, connections } = item;
  const names = folders.map(({ name }) => name).join(" ");
  return (
    names.toLocaleLowerCase().includes(query.trim().toLocaleLowerCase()) ||
    connections.some((connection) =>
      connectionMatchesSearch(connection, getFolderPath(connection.folderId, folders), terms),
    )
  );
}

/** The name of the folder that was deleted; what it held lies below it. */
export function getFolderName(item: ConnectionTrashItem & { kind: "folder" }, fallback: string): string {
  return item.folders.find(({ id }) => id === item.rootFolderId)?.name || fallback;
}
