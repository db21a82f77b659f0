/*
 * Checks the functions that reorder commands and groups, without a panel or a store. Short texts
 * are turned into lists, and the results are turned back into text for comparison. Where nothing
 * should change, the strict assert.equal compares the lists themselves, so an equal copy would
 * fail.
 */
import assert from "node:assert/strict";
import test from "node:test";
import type { QuickCommand, QuickCommandGroup } from "../../bridge/records/quick-commands.ts";
import {
  moveQuickCommand,
  moveQuickCommandGroup,
  moveQuickCommandToAdjacentGroup,
  placeAtEnd,
  placeBefore,
  placeGroupBeside,
  UNGROUPED,
} from "./list-order.ts";

/** From "a1 b1 1" commands of the groups a, b and none. */
const commands = (text: string): QuickCommand[] =>
  text.split(" ").map((id) => ({
    id,
    name: id,
    command: id,
    parameters: [],
    createdAt: 1,
    groupId: id.match(/[a-z]/)?.[0],
  }));
const groups = (text: string): QuickCommandGroup[] => text.split("").map((id) => ({ id, name: id, expanded: true }));
const ids = (list: { id: string }[]) => list.map(({ id }) => id).join(" ");
/** Each command with the group it is in, as in "a1:b". */
const places = (list: QuickCommand[]) => list.map(({ id, groupId }) => `${id}:${groupId ?? ""}`).join(" ");

// Commands trade places only within their group: a1 and a2 swap around b1, which stays. Null
// stands for no change, as at either end of a group, for b1 alone in its group, and for an unknown
// id.
for (const [moved, offset, expected] of [
  ["a1", 1, "a2 b1 a1 1 2"],
  ["a2", -1, "a2 b1 a1 1 2"],
  ["2", -1, "a1 b1 a2 2 1"],
  ["a1", -1, null],
  ["a2", 1, null],
  ["b1", 1, null],
  ["gone", 1, null],
] as const) {
  test(`moving ${moved} by ${offset} among its group gives ${expected ?? "the same list"}`, () => {
    const list = commands("a1 b1 a2 1 2");
    const result = moveQuickCommand(list, moved, offset);
    if (expected) assert.equal(ids(result), expected);
    else assert.equal(result, list);
  });
}

test("groups trade places with their neighbours and stay at the ends", () => {
  const list = groups("abc");
  assert.equal(ids(moveQuickCommandGroup(list, "a", 1)), "b a c");
  assert.equal(moveQuickCommandGroup(list, "c", 1), list);
  assert.equal(moveQuickCommandGroup(list, "a", -1), list);
  // An unknown id has index -1. Moved by 1 it would point at the first group, but the missing
  // entry at -1 prevents the swap.
  assert.equal(moveQuickCommandGroup(list, "gone", 1), list);
});

test("a command moves into the group beside its own, where there is one", () => {
  const list = commands("a1 b1 1");
  const moved = moveQuickCommandToAdjacentGroup(list, groups("ab"), "a1", 1);
  assert.equal(moved?.targetGroupId, "b");
  // Only the group of a1 changes. It stays first in the shared list, and so comes before b1 in
  // group b.
  assert.equal(places(moved?.commands ?? []), "a1:b b1:b 1:");
  // A command without a group has no neighbouring group on either side.
  for (const [id, offset] of [
    ["a1", -1],
    ["b1", 1],
    ["1", 1],
    ["1", -1],
    ["gone", 1],
  ] as const) {
    assert.equal(moveQuickCommandToAdjacentGroup(list, groups("ab"), id, offset), null, id);
  }
});

test("a dropped command takes the place and the group where it lands", () => {
  const list = commands("a1 b1 a2 1");
  assert.equal(places(placeBefore(list, "b1", "a1")), "b1:a a1:a a2:a 1:");
  // Landing in front of a command without a group takes the group away.
  assert.equal(places(placeBefore(list, "a1", "1")), "b1:b a2:a a1: 1:");
  assert.equal(placeBefore(list, "a1", "a1"), list);
  // This is the text that a dragged group carries. It matches no command id.
  assert.equal(placeBefore(list, "group:a", "a1"), list);
  // The members of the group move behind all other commands, here a2 behind 1, and the placed
  // command follows them.
  assert.equal(places(placeAtEnd(list, "a1", "a")), "b1:b 1: a2:a a1:a");
  assert.equal(places(placeAtEnd(list, "a1", UNGROUPED)), "b1:b a2:a 1: a1:");
  assert.equal(placeAtEnd(list, "text from elsewhere", "a"), list);
});

test("a dropped group lands on the side of the other one that was marked", () => {
  const list = groups("abc");
  assert.equal(ids(placeGroupBeside(list, "a", "c", "right")), "b c a");
  // Here a already stands to the left of b, so the order comes out the same, though in a new list.
  // That is why the ids are compared.
  assert.equal(ids(placeGroupBeside(list, "a", "b", "left")), "a b c");
  assert.equal(placeGroupBeside(list, "a", "a", "left"), list);
  assert.equal(placeGroupBeside(list, "gone", "a", "left"), list);
});
