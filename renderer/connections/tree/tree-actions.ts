/*
 * Carries out changes to the stored folders and connections. Each action describes its change as a
 * function from the current library to a new state or a refusal, and a shared helper hands that to
 * the connection store, reports what went wrong and answers whether the change was made. The
 * ordering rules themselves come from the tree-order module. Sessions are only looked up or ended
 * here, outside that path.
 */
import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { errorMessage } from "../../state/error-message.ts";
import { generateId } from "../../state/generate-id.ts";
import { notify } from "../../state/notify.ts";
import type { SessionEntry } from "../../state/sessions.ts";
import { type PlainTextKey, t } from "../../texts/index.ts";
import {
  type ConnectionTreeState,
  MAX_FOLDER_DEPTH,
  moveTreeNode,
  moveTreeNodes,
  nextContainerOrder,
  ROOT_CONTAINER,
  sortContainers,
  type TreeMovePosition,
  type TreeMoveResult,
  type TreeNodeRef,
} from "./tree-order.ts";
import type { NewFolderPlace } from "./tree-store.ts";

/**
 * The codes of all results that are not ok. As the table below is partial, a code without a text
 * is allowed and stays silent.
 */
type Refusal = Exclude<TreeMoveResult, { ok: true }>["code"];

/** A node or target that no longer exists needs no message: the tree no longer shows it. */
const REFUSALS: Partial<Record<Refusal, PlainTextKey>> = {
  "max-depth": "connectionTree.maxDepthReached",
  "own-subtree": "connectionTree.dropIntoOwnSubtree",
  "target-selected": "connectionTree.dropOnSelected",
};

/**
 * For "not-found", for example, there is no entry, so nothing is shown.
 */
export function notifyDropRejected(code: Refusal): void {
  const text = REFUSALS[code];
  if (text) notify("warning", t(text));
}

/** Changes the tree and returns whether it did. When a change is refused, the user is told why. */
async function change(move: (state: ConnectionTreeState) => TreeMoveResult): Promise<boolean> {
  // Kept outside the callback because changeLibrary passes on only whether it is done, while the
  // message needs the refusal's code.
  let result: TreeMoveResult | undefined;
  try {
    const isDone = await useConnectionStore.getState().changeLibrary((library) => {
      result = move(library);
      // A refusal hands the store no state, so there is nothing to put in place of the old one.
      return result.ok ? result.state : undefined;
    });
    if (result?.ok === false) notifyDropRejected(result.code);
    return isDone;
  } catch (error) {
    // Errors end here, which is why callers may drop the promise with void.
    notify("error", `${t("connectionDialog.saveFailed")}: ${errorMessage(error) || String(error)}`);
    return false;
  }
}

export function applyMove(source: TreeNodeRef, target: TreeNodeRef | undefined, position: TreeMovePosition) {
  const now = Date.now();
  return change((state) => moveTreeNode(state, source, target, position, MAX_FOLDER_DEPTH, now));
}

/**
 * All sources go into one change with one result, so a refusal is reported once and not for each
 * node.
 */
export function applyMoveBatch(
  sources: readonly TreeNodeRef[],
  target: TreeNodeRef | undefined,
  position: TreeMovePosition,
) {
  // Read once, so that every node of the batch is given the same time.
  const now = Date.now();
  return change((state) => moveTreeNodes(state, sources, target, position, MAX_FOLDER_DEPTH, now));
}

/** Moves a node one place up or down among what lies beside it. */
export function moveWithinContainer(source: TreeNodeRef, direction: "up" | "down") {
  const now = Date.now();
  return change((state) => {
    // The caller does not name the container, so each one is searched. In A, B, C, moving B up
    // finds B at 1 and A at 0, and places B before A.
    for (const siblings of sortContainers(state).values()) {
      const place = siblings.findIndex(({ kind, value }) => kind === source.kind && value.id === source.id);
      // Without the check for a missing node, "down" would turn -1 into 0 and take the first
      // sibling for the neighbour.
      const neighbour = place < 0 ? undefined : siblings[direction === "up" ? place - 1 : place + 1];
      if (!neighbour) continue;
      const target = { kind: neighbour.kind, id: neighbour.value.id };
      return moveTreeNode(state, source, target, direction === "up" ? "before" : "after", MAX_FOLDER_DEPTH, now);
    }
    // Also the result for a node that is already first or last in that direction. This code has no
    // message, so the key simply does nothing.
    return { ok: false, code: "not-found" };
  });
}

export function renameNode({ kind, id }: TreeNodeRef, name: string) {
  // Items that keep their name keep their object too; only the renamed one is copied.
  const rename = <Item extends { id: string; name: string }>(items: Item[]) =>
    items.map((item) => (item.id === id && item.name !== name ? { ...item, name } : item));
  // The kind decides which list is searched, so an equal id in the other list is not touched.
  return change(({ folders, connections }) => ({
    ok: true,
    state:
      kind === "folder" ? { folders: rename(folders), connections } : { folders, connections: rename(connections) },
  }));
}

/** Returns the new folder's id, or nothing when it could not be stored. */
export async function createFolder(name: string, { parentId, anchorId }: NewFolderPlace): Promise<string | undefined> {
  const id = generateId();
  const isDone = await change((state) => {
    // Looked up in the current library: a parent that has gone meanwhile makes the folder go to
    // the top level.
    const parent = state.folders.find((folder) => folder.id === parentId)?.id;
    const sortOrder = nextContainerOrder(state, parent ?? ROOT_CONTAINER);
    const folder = { id, name, parentId: parent ?? null, expanded: false, sortOrder };
    const added = { ...state, folders: [...state.folders, folder] };
    const anchor = { kind: "connection", id: anchorId ?? "" } as const;
    const placed = moveTreeNode(added, { kind: "folder", id }, anchor, "after", MAX_FOLDER_DEPTH);
    // Being unable to stand after the anchor does not refuse the folder. It then keeps the order
    // it was given in its parent, and no message appears.
    return placed.ok ? placed : { ok: true, state: added };
  });
  return isDone ? id : undefined;
}

/** Adds a copy, with all that is stored of the connection, at the end of its folder. */
export function cloneConnection(connection: ConnectionConfig) {
  const id = generateId();
  const now = Date.now();
  const name = `${connection.name} ${t("connectionTree.cloneSuffix")}`;
  return change((state) => {
    // The stored record is copied, not the one passed in, which supplies only the id and the name.
    const original = state.connections.find((listed) => listed.id === connection.id);
    if (!original) return { ok: false, code: "not-found" };
    // A folderId that matches no folder counts as the top level when the order is worked out.
    const container = state.folders.find((folder) => folder.id === original.folderId)?.id ?? ROOT_CONTAINER;
    const sortOrder = nextContainerOrder(state, container);
    // The spread has to come first, so that the new id, name, times and order replace the
    // original's. The folderId is carried over.
    const copy = { ...original, id, name, createdAt: now, updatedAt: now, sortOrder };
    return { ok: true, state: { ...state, connections: [...state.connections, copy] } };
  });
}

/** The first of a connection's sessions that is in one of these states. */
export const sessionOf = (
  connection: ConnectionConfig,
  ...states: SessionEntry["status"][]
): SessionEntry | undefined =>
  [...useConnectionStore.getState().sessions.values()].find(
    ({ connectionId, status }) => connectionId === connection.id && states.includes(status),
  );

/** Ends that session; its tab stays, to connect again from. */
export async function disconnect(connection: ConnectionConfig, ...states: SessionEntry["status"][]): Promise<void> {
  // Ends one session at most, even when several match. If no states are given, none matches and
  // nothing happens.
  const session = sessionOf(connection, ...states);
  if (session) await window.zyravik.ssh.disconnect(session.id);
}
