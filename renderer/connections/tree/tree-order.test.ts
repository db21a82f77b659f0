import assert from "node:assert/strict";
import { test } from "node:test";
import type { ConnectionFolder } from "../../../bridge/records/connections.ts";
import { connection } from "../../../tests/support/records.ts";
import {
  type ConnectionTreeState,
  getConnectionFolderAncestors,
  getConnectionFolderPath,
  moveTreeNode,
  nextContainerOrder,
  ROOT_CONTAINER,
  sortContainerNodes,
} from "./tree-order.ts";

const folder = (id: string, parentId: string | null = null, sortOrder?: number): ConnectionFolder => ({
  id,
  name: id.toUpperCase(),
  parentId,
  expanded: false,
  ...(sortOrder === undefined ? {} : { sortOrder }),
});

const shown = (state: ConnectionTreeState, container: string): string =>
  sortContainerNodes(state, container)
    .map(({ value }) => value.id)
    .join(" ");

test("folders and connections share one order, in which what was never ordered keeps its place in the list", () => {
  const state = {
    folders: [folder("a"), folder("b", null, 0), folder("c", "gone", 9)],
    connections: [
      connection({ id: "x" }),
      connection({ id: "y", sortOrder: 0 }),
      connection({ id: "z", folderId: "a", sortOrder: 4 }),
    ],
  };
  assert.equal(shown(state, ROOT_CONTAINER), "a b y c x");
  assert.equal(nextContainerOrder(state, ROOT_CONTAINER), 1_000_001);
  assert.equal(nextContainerOrder(state, "a"), 5);
  assert.equal(nextContainerOrder(state, "b"), 0);
});

test("a move numbers both containers anew and leaves the lists it was given alone", () => {
  const state: ConnectionTreeState = {
    folders: [folder("a", null, 0), folder("b", "a", 3)],
    connections: [
      connection({ id: "x", folderId: "a", sortOrder: 5 }),
      connection({ id: "y", folderId: "a", sortOrder: 7 }),
      connection({ id: "new", sortOrder: 8 }),
    ],
  };
  const before = structuredClone(state);
  const result = moveTreeNode(state, { kind: "connection", id: "new" }, { kind: "connection", id: "x" }, "after", 3);
  assert.ok(result.ok);
  assert.equal(shown(result.state, "a"), "b x new y");
  assert.deepEqual(
    sortContainerNodes(result.state, "a").map(({ value }) => value.sortOrder),
    [0, 1, 2, 3],
  );
  assert.deepEqual(state, before);

  const back = moveTreeNode(result.state, { kind: "folder", id: "b" }, undefined, "end", 3, 99);
  assert.ok(back.ok);
  assert.equal(shown(back.state, ROOT_CONTAINER), "a b");
  assert.equal(back.state.folders[1]?.parentId, null);
  assert.deepEqual(
    back.state.connections.map(({ sortOrder, updatedAt }) => [sortOrder, updatedAt]),
    [
      [0, 99],
      [2, 99],
      [1, 99],
    ],
  );
});

for (const [source, target, position, code] of [
  ["a", "c", "into", "own-subtree"],
  ["a", "a", "into", "own-subtree"],
  ["a", "a", "after", "not-found"],
  ["a", "x", "into", "max-depth"],
  ["gone", "a", "into", "not-found"],
  ["a", "gone", "before", "not-found"],
] as const) {
  test(`moving folder ${source} ${position} ${target} is refused as ${code}`, () => {
    const state = { folders: [folder("a"), folder("b", "a"), folder("c", "b"), folder("x")], connections: [] };
    const result = moveTreeNode(state, { kind: "folder", id: source }, { kind: "folder", id: target }, position, 3);
    assert.deepEqual(result, { ok: false, code });
  });
}

test("parents that form a ring end every walk", () => {
  const ring = [folder("a", "b"), folder("b", "a")];
  assert.deepEqual(getConnectionFolderAncestors(ring, "a"), ["b", "a"]);
  assert.equal(getConnectionFolderPath(ring, "a"), "B / A");
});
