import assert from "node:assert/strict";
import { test } from "node:test";
import { applyChanges } from "./apply-changes.ts";

/** "a b:2" stands for the records a and b, b with the value 2. */
const list = (text: string) =>
  text.split(" ").flatMap((item) => {
    const [id, value = "1"] = item.split(":");
    return id ? [{ id, value }] : [];
  });

for (const [rule, before, page, stored, result] of [
  ["the page changes what nobody else touched", "a b", "a b:2", "a b", "a b:2"],
  ["others change, add and delete", "a b c", "a b c", "a:3 c d", "a:3 c d"],
  ["both add, each after the same neighbour", "a b", "a x b", "a b y", "a x b y"],
  ["the page adds in front", "a", "x a", "a y", "x a y"],
  ["the page changes the order, others add", "a b c", "c a b", "a b y c", "c a b y"],
  ["both change one record: the later save counts", "a", "a:2", "a:3", "a:2"],
  ["the page removes what others have changed: it stays", "a b", "b", "a:3 b", "a:3 b"],
  ["the page changes what others have removed: it stays away", "a b", "a:2 b:2", "b", "b:2"],
  ["the page removes everything, others add", "a b", "", "a b y", "y"],
] as const) {
  test(`lists: ${rule}`, () => {
    assert.deepEqual(applyChanges(list(before), list(page), list(stored)), list(result));
  });
}

test("records are compared field by field at every depth, and a missing field is one that was removed", () => {
  const before = { kept: 1, removed: 1, inner: { mine: 1, theirs: 1 }, order: ["x", "y"] };
  const page = { kept: 1, removed: undefined, inner: { mine: 2, theirs: 1 }, order: ["y", "x"] };
  const stored = { kept: 5, removed: 1, inner: { mine: 1, theirs: 3 }, order: ["x", "y"], added: true };
  assert.deepEqual(applyChanges(before, page, stored), {
    kept: 5,
    inner: { mine: 2, theirs: 3 },
    order: ["y", "x"],
    added: true,
  });
});

test("a list that was missing takes what both sides put into it, and loses only what the page removed", () => {
  assert.deepEqual(applyChanges({}, { shop: ["/mine"] }, { shop: ["/theirs"] }), { shop: ["/mine", "/theirs"] });
  assert.deepEqual(applyChanges({ shop: ["/a"] }, {}, { shop: ["/a", "/theirs"] }), { shop: ["/theirs"] });
  assert.deepEqual(applyChanges({ shop: ["/a"] }, { shop: ["/a", "/mine"] }, {}), { shop: ["/mine"] });
});

test("a record without an id that both sides have edited is not doubled", () => {
  const jump = (user: string, id?: string) => ({ host: "gate", user, ...(id && { id }) });
  for (const id of [undefined, "x"]) {
    assert.deepEqual(applyChanges([jump("a")], [jump("mine", id)], [jump("theirs")]), [jump("mine", id)]);
  }
  const key = (hash: string) => ({ host: "shop", hash });
  assert.deepEqual(applyChanges([key("a")], [key("a"), key("b")], [key("a"), key("c")]), [
    key("a"),
    key("b"),
    key("c"),
  ]);
});
