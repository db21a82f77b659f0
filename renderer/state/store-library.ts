import { MAX_SAVED_TOGETHER } from "../../bridge/limits.ts";
import type { ConnectionConfig, ConnectionLibrary } from "../../bridge/records/connections.ts";

/** Saves what a change has made of the library that was read before. It may add records, but removes none. */
export async function storeLibrary(before: ConnectionLibrary, after: ConnectionLibrary): Promise<void> {
  const { saveConnections, saveConnection, saveFolders } = window.zyravik.store;
  const changed = after.connections.filter(
    (connection, index) => !isSameButForTime(connection, before.connections[index]),
  );
  if (changed.length === 1 || after.connections.length > MAX_SAVED_TOGETHER) {
    for (const connection of changed) {
      await saveConnection(
        connection,
        before.connections.find(({ id }) => id === connection.id),
      );
    }
  } else if (changed.length > 0) {
    await saveConnections(after.connections, before.connections);
  }
  if (after.folders.some((folder, index) => folder !== before.folders[index]))
    await saveFolders(after.folders, before.folders);
}

/** Reordering a folder writes the time into all its records, also into those that have not moved. */
function isSameButForTime(one: ConnectionConfig, other: ConnectionConfig | undefined): boolean {
  return one === other || JSON.stringify({ ...one, updatedAt: 0 }) === JSON.stringify({ ...other, updatedAt: 0 });
}
