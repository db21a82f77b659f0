import type { ConnectionConfig, ConnectionFolder } from "../../../bridge/records/connections.ts";
import { type ConnectionTreeState, getConnectionFolderAncestors, getConnectionFolderPath } from "./tree-order.ts";

/** The words of a query, all of which have to be found. */
export const searchTerms = (query: string): string[] => query.toLocaleLowerCase().split(/\s+/).filter(Boolean);

/** Where a folder lies, as it is searched: "prod/db". */
export const getFolderPath = (folderId: string | undefined, folders: ConnectionFolder[]): string =>
  getConnectionFolderPath(folders, folderId, "/");

/** Whether each word occurs in the connection's name, host, port or user name, or in the path of its folder. */
export function connectionMatchesSearch(connection: ConnectionConfig, folderPath: string, terms: string[]): boolean {
  const { name, host, port, username } = connection;
  // No word has a line break, so none is found across two fields.
  const fields = [name, `${host}:${port}`, username, folderPath].join("\n").toLocaleLowerCase();
  return terms.every((term) => fields.includes(term));
}

export interface FoundNodes {
  connectionIds: ReadonlySet<string>;
  /** The folders found and those around anything found. */
  folderIds: ReadonlySet<string>;
  count: number;
}

/** What a query finds in the tree. One of blanks only finds everything. */
export function searchTree({ connections, folders }: ConnectionTreeState, query: string): FoundNodes {
  const terms = searchTerms(query);
  const paths = new Map(folders.map(({ id }) => [id, getFolderPath(id, folders)]));
  const found = connections.filter((connection) =>
    connectionMatchesSearch(connection, paths.get(connection.folderId ?? "") ?? "", terms),
  );
  const foundFolders = folders.filter(({ name }) => {
    const lowerCase = name.toLocaleLowerCase();
    return terms.every((term) => lowerCase.includes(term));
  });
  const places = new Set([...foundFolders.map(({ id }) => id), ...found.map(({ folderId }) => folderId)]);
  return {
    connectionIds: new Set(found.map(({ id }) => id)),
    folderIds: new Set([...places].flatMap((id) => getConnectionFolderAncestors(folders, id))),
    count: found.length + foundFolders.length,
  };
}
