/*
 * Checks how the connection tree is sorted, numbered, walked and rearranged, on small libraries
 * written out in each test. `shown` turns one container and `displayed` the whole tree into ids
 * joined by spaces, so an expected order reads as a string. The two tables run one test for each
 * row, for refused moves of a folder and for moves of several nodes.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ConnectionFolder } from "../../../bridge/records/connections.ts";
import { connection } from "../../../tests/support/records.ts";
import {
  type ConnectionTreeState,
  collectNodesInDisplayOrder,
  getConnectionFolderAncestors,
  getConnectionFolderPath,
  moveTreeNode,
  moveTreeNodes,
  nextContainerOrder,
  ROOT_CONTAINER,
  sortContainerNodes,
} from "./tree-order.ts";

/**
 * The name is the id in capitals, which the path test relies on. Without a sortOrder the key is
 * left out, so the place in the list decides.
 */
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

const displayed = (state: ConnectionTreeState): string =>
  collectNodesInDisplayOrder(state)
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
  // Here a, b and y all have order 0: a by its place in the list, the others by their sortOrder.
  // The tie is broken by list place, with connections offset by 1,000,000. Then comes c with 9, in
  // the root because its parent doesn't exist, and x with 1,000,000.
  assert.equal(shown(state, ROOT_CONTAINER), "a b y c x");
  assert.equal(nextContainerOrder(state, ROOT_CONTAINER), 1_000_001);
  assert.equal(nextContainerOrder(state, "a"), 5);
  // An empty container starts at 0.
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
  // Without the moved node, folder a holds b, x, y. The place after x is index 2, which gives b,
  // x, new, y.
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
  // The records stay in list order: x, y, new. Once b has left, its old container is numbered anew
  // as x 0, new 1, y 2, and all three carry the time though none of them moved.
  assert.deepEqual(
    back.state.connections.map(({ sortOrder, updatedAt }) => [sortOrder, updatedAt]),
    [
      [0, 99],
      [2, 99],
      [1, 99],
    ],
  );
});

// The folders form the chain a, b, c, with x beside it. Moving a into x would give depth 1 plus
// height 3, which is 4 and over the limit of 3. Placing a after itself finds no neighbour, since
// the moved node is taken out of its siblings first.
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

test("parents that form a ring end every walk and hide nothing", () => {
  const ring = [folder("a", "b"), folder("b", "a"), folder("c", "a")];
  assert.deepEqual(getConnectionFolderAncestors(ring, "a"), ["b", "a"]);
  assert.equal(getConnectionFolderPath(ring, "a"), "B / A");
  const state = { folders: ring, connections: [connection({ id: "x", folderId: "b" })] };
  // Both members of the ring are shown in the root, while c stays in a, because c itself is not
  // part of the ring.
  assert.equal(displayed(state), "a c b x");
  const result = moveTreeNode(state, { kind: "folder", id: "a" }, undefined, "end", 3);
  assert.ok(result.ok);
  // The move sets the parent of a to null, which breaks the ring. The stored parent of b counts
  // again, so b now lies in a, ahead of c.
  assert.equal(displayed(result.state), "a b x c");
});

// Before each move the tree reads a b z y x lone. In the second row b is not moved by itself,
// since a takes it along; in the fourth, y is named itself and so leaves a and follows it.
for (const [name, sources, target, position, expected] of [
  ["arrive in display order", ["z", "x", "y"], "lone", "before", "a b z y x lone"],
  ["take along what lies in them", ["b", "a"], "lone", "after", "x lone a b z y"],
  ["leave out what is gone", ["gone", "x"], "a", "into", "a b z y x lone"],
  ["may come from inside a folder that moves too", ["a", "y"], undefined, "end", "x lone a b z y"],
  ["move together or not at all", ["lone", "a"], "b", "into", "own-subtree"],
  ["are no place for each other", ["x", "a"], "a", "into", "target-selected"],
  ["are needed", ["gone"], undefined, "end", "not-found"],
] as const) {
  test(`several nodes ${name}`, () => {
    const state = {
      folders: [folder("a", null, 0), folder("b", "a", 0)],
      connections: [
        connection({ id: "z", folderId: "b" }),
        connection({ id: "y", folderId: "a" }),
        connection({ id: "x" }),
        connection({ id: "lone" }),
      ],
    };
    const node = (id: string) => ({ kind: id === "a" || id === "b" ? "folder" : "connection", id }) as const;
    const result = moveTreeNodes(state, sources.map(node), target && node(target), position, 3);
    assert.equal(result.ok ? displayed(result.state) : result.code, expected);
  });
}
