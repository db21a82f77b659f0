import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import type { ConnectionTreeState, TreeMoveResult } from "./tree-order.ts";

/** What the core takes in one request; beyond it, connections are saved one by one. */
const MAX_CONNECTIONS_A_REQUEST = 1000;

/** Works out the tree that is wanted from the one that is there. */
export type TreeChange = (state: ConnectionTreeState) => TreeMoveResult;

let lastTask: Promise<unknown> = Promise.resolve();
let tasksUnderWay = 0;

/** One task after another, so that each finds the library as the one before it left it. */
export function inTurn<Result>(task: () => Promise<Result>): Promise<Result> {
  tasksUnderWay++;
  const result = lastTask.then(task).finally(() => tasksUnderWay--);
  lastTask = result.catch(() => {}); // told to whoever asked for it
  return result;
}

/** Shows the library as it is stored by now; other windows change it too. */
export const reloadTree = (): Promise<void> => inTurn(() => useConnectionStore.getState().loadConnections());

/**
 * Gives the tree another shape, order or name, on the page at once and then in the store. Other windows may have changed
 * it meanwhile, so the change is worked out once more on what is stored, and that is what the page shows in the end.
 * Rejects when it can't be stored; the page then shows the tree as it was.
 */
export function changeTree(change: TreeChange): Promise<TreeMoveResult> {
  const { connections, folders } = useConnectionStore.getState();
  const expected = change({ connections, folders });
  if (expected.ok) useConnectionStore.setState(expected.state);
  return inTurn(() => carryOut(change, { connections, folders }));
}

async function carryOut(change: TreeChange, shown: ConnectionTreeState): Promise<TreeMoveResult> {
  const { getConnections, getFolders } = window.zyravik.store;
  let before = shown;
  try {
    const [connections, folders] = await Promise.all([getConnections(), getFolders()]);
    before = { connections, folders };
    const result = change(before);
    if (result.ok) await store(before, result.state);
    return result;
  } catch (error) {
    useConnectionStore.setState(before);
    throw error;
  } finally {
    // A part of it may be stored. While more changes wait, the page is ahead of the store.
    if (tasksUnderWay === 1)
      await useConnectionStore
        .getState()
        .loadConnections()
        .catch(() => {});
  }
}

async function store(before: ConnectionTreeState, after: ConnectionTreeState): Promise<void> {
  const { saveConnections, saveConnection, saveFolders } = window.zyravik.store;
  const changed = after.connections.filter(
    (connection, index) => !isSameButForTime(connection, before.connections[index]),
  );
  if (changed.length === 1 || after.connections.length > MAX_CONNECTIONS_A_REQUEST) {
    for (const connection of changed) await saveConnection(connection);
  } else if (changed.length > 0) {
    await saveConnections(after.connections);
  }
  if (after.folders.some((folder, index) => folder !== before.folders[index])) await saveFolders(after.folders);
}

/** Every record of a container that was numbered anew carries the time, also where its number is the old one. */
function isSameButForTime(one: ConnectionConfig, other: ConnectionConfig | undefined): boolean {
  return one === other || JSON.stringify({ ...one, updatedAt: 0 }) === JSON.stringify({ ...other, updatedAt: 0 });
}
