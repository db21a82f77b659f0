import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { changeTree } from "../tree/change-tree.ts";
import {
  getConnectionFolderAncestors,
  MAX_FOLDER_DEPTH,
  moveTreeNode,
  nextContainerOrder,
  ROOT_CONTAINER,
} from "../tree/tree-order.ts";
import { prepareConnectionForSave } from "./connection-secrets.ts";

/**
 * Stores a connection as the form left it. `opened` is the stored record that the form began with; without one the
 * connection is new, and goes to the end of its folder or directly after the connection `anchorId`.
 */
export async function saveConnection(
  edited: ConnectionConfig,
  opened: ConnectionConfig | undefined,
  anchorId?: string,
): Promise<ConnectionConfig> {
  const prepared = await prepareConnectionForSave(edited, opened, window.zyravik.system.encryptPassword);
  const { loadConnections, addConnection, updateConnection } = useConnectionStore.getState();
  await loadConnections();
  const { connections, folders } = useConnectionStore.getState();
  // There is none for a new connection, nor for one that was deleted while it was being edited here.
  const current = connections.find(({ id }) => id === edited.id);
  const saved = opened && current ? withOwnChanges(current, opened, prepared) : prepared;
  const containerOf = ({ folderId = ROOT_CONTAINER }: ConnectionConfig) =>
    folders.some(({ id }) => id === folderId) ? folderId : ROOT_CONTAINER;
  const container = containerOf(saved);
  if (!opened || !current || containerOf(current) !== container) {
    saved.sortOrder = nextContainerOrder({ connections, folders }, container);
  }

  await window.zyravik.store.saveConnection(saved);
  if (current) updateConnection(saved);
  else addConnection(saved);
  if (opened) return saved;
  if (anchorId) await placeAfter(saved.id, anchorId);
  return showInTree(saved.id) ?? saved;
}

/** The record as it is stored by now, with what was changed in the form: a server's key may have been accepted since. */
function withOwnChanges(current: ConnectionConfig, opened: ConnectionConfig, prepared: ConnectionConfig) {
  const text = (value: unknown) => JSON.stringify(value ?? "");
  const fields = Object.keys(prepared) as (keyof ConnectionConfig)[];
  const own = fields.filter((field) => text(prepared[field]) !== text(opened[field]));
  return { ...current, ...Object.fromEntries(own.map((field) => [field, prepared[field]])) };
}

/** An anchor that is gone leaves the connection where it is. */
const placeAfter = (id: string, anchorId: string) =>
  changeTree((state) =>
    moveTreeNode(state, { kind: "connection", id }, { kind: "connection", id: anchorId }, "after", MAX_FOLDER_DEPTH),
  );

/** Opens the folders around the connection, and answers with its record. */
function showInTree(id: string): ConnectionConfig | undefined {
  const { connections, folders, expandedFolderIds, setExpandedFolderIds } = useConnectionStore.getState();
  const connection = connections.find((listed) => listed.id === id);
  const around = getConnectionFolderAncestors(folders, connection?.folderId);
  if (around.length > 0) setExpandedFolderIds([...new Set([...expandedFolderIds, ...around])]);
  return connection;
}
