import { useConnectionStore } from "../../state/connection-store.ts";
import type { ConnectionTreeState, TreeMoveResult } from "./tree-order.ts";

/** What the core takes in one request; beyond it, connections are saved one by one. */
const MAX_CONNECTIONS_A_REQUEST = 1000;

let lastChange: Promise<unknown> = Promise.resolve();

/**
 * Gives the tree another shape or order, on the page and in the store. Other windows change it too, so each change is
 * made on lists read just before, and waits for the one before it. Rejects when it can't be stored; the page then shows
 * the tree as it was.
 */
export function changeTree(change: (state: ConnectionTreeState) => TreeMoveResult): Promise<TreeMoveResult> {
  const result = lastChange.then(() => carryOut(change));
  lastChange = result.catch(() => {}); // told to whoever asked for it
  return result;
}

async function carryOut(change: (state: ConnectionTreeState) => TreeMoveResult): Promise<TreeMoveResult> {
  const { loadConnections } = useConnectionStore.getState();
  await loadConnections();
  const { connections, folders } = useConnectionStore.getState();
  const result = change({ connections, folders });
  if (!result.ok) return result;
  useConnectionStore.setState(result.state);
  try {
    await store({ connections, folders }, result.state);
  } catch (error) {
    // A part of it may be stored; only without an answer from the core is the old state the best guess.
    useConnectionStore.setState({ connections, folders });
    await loadConnections().catch(() => {});
    throw error;
  }
  return result;
}

async function store(before: ConnectionTreeState, after: ConnectionTreeState): Promise<void> {
  const { saveConnections, saveConnection, saveFolders } = window.zyravik.store;
  const changed = after.connections.filter((connection, index) => connection !== before.connections[index]);
  if (after.connections.length > MAX_CONNECTIONS_A_REQUEST) {
    for (const connection of changed) await saveConnection(connection);
  } else if (changed.length > 0) {
    await saveConnections(after.connections);
  }
  if (after.folders.some((folder, index) => folder !== before.folders[index])) await saveFolders(after.folders);
}
