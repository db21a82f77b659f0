import type { ConnectionConfig, ConnectionLibrary } from "../../../bridge/records/connections.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { openFolder } from "../tree/open-folder.ts";
import { MAX_FOLDER_DEPTH, moveTreeNode, nextContainerOrder, ROOT_CONTAINER } from "../tree/tree-order.ts";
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
  await useConnectionStore.getState().changeLibrary((library) => {
    const { connections, folders } = library;
    // There is none for a new connection, nor for one that was deleted while it was being edited here.
    const current = connections.find(({ id }) => id === edited.id);
    const saved = opened && current ? withOwnChanges(current, opened, prepared) : { ...prepared };
    const containerOf = ({ folderId = ROOT_CONTAINER }: ConnectionConfig) =>
      folders.some(({ id }) => id === folderId) ? folderId : ROOT_CONTAINER;
    const container = containerOf(saved);
    if (!opened || !current || containerOf(current) !== container) {
      saved.sortOrder = nextContainerOrder(library, container);
    }
    const others = connections.map((connection) => (connection === current ? saved : connection));
    const changed = { folders, connections: current ? others : [...connections, saved] };
    return opened || !anchorId ? changed : placeAfter(changed, saved.id, anchorId);
  });
  const stored = useConnectionStore.getState().connections.find(({ id }) => id === edited.id) ?? prepared;
  if (!opened) openFolder(stored.folderId);
  return stored;
}

/**
 * The record as it is stored by now, with what was changed in the form: a server's key may have been accepted since.
 */
function withOwnChanges(current: ConnectionConfig, opened: ConnectionConfig, prepared: ConnectionConfig) {
  const text = (value: unknown) => JSON.stringify(value ?? "");
  const fields = Object.keys(prepared) as (keyof ConnectionConfig)[];
  const own = fields.filter((field) => text(prepared[field]) !== text(opened[field]));
  return { ...current, ...Object.fromEntries(own.map((field) => [field, prepared[field]])) };
}

/** An anchor that is gone leaves the connection where it is. */
function placeAfter(library: ConnectionLibrary, id: string, anchorId: string): ConnectionLibrary {
  const anchor = { kind: "connection", id: anchorId } as const;
  const placed = moveTreeNode(library, { kind: "connection", id }, anchor, "after", MAX_FOLDER_DEPTH);
  return placed.ok ? placed.state : library;
}
