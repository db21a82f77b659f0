/*
 * Runs a chain of edits through an editor state with history and compares the remembered line ends
 * after each, then undoes and redoes all of them.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { history, redo, undo } from "@codemirror/commands";
import { EditorState, type Transaction, type TransactionSpec } from "@codemirror/state";
import { keepLineEnds, readLineEnds } from "./line-ends.ts";

test("each line keeps its end whatever is done to others, and undoing brings it back", () => {
  // Four lines have three breaks: "one" ends with a, "two" with b, "three" with c, and the last
  // line has none.
  let state = EditorState.create({ doc: "one\ntwo\nthree\nfour", extensions: [history(), keepLineEnds("abc")] });
  const dispatch = (transaction: Transaction) => {
    state = transaction.state;
  };
  const change = (changes: TransactionSpec["changes"]) => dispatch(state.update({ changes, userEvent: "input.type" }));
  // Positions count in the text that the steps before have left: the text has 23 characters when
  // the third step appends to it.
  const steps = [
    ["a letter", { from: 1, insert: "x" }, "abc"],
    ["a line of its own above the first", { from: 0, insert: "new\n" }, "aabc"],
    ["two lines after the last", { from: 23, insert: "\n\nend" }, "aabccc"],
    ["the second and the third line joined", { from: 8, to: 9 }, "abccc"],
    ["changes in several places", [{ from: 0, insert: "\n" }, { from: 10 }, { from: 16, insert: "\n" }], "aabcccc"],
    ["everything replaced", { from: 0, to: 28, insert: "a\nb" }, "a"],
  ] as const;
  const seen = [readLineEnds(state)];
  for (const [name, changes, ends] of steps) {
    change(changes);
    assert.equal(readLineEnds(state), ends, name);
    assert.equal(ends.length, state.doc.lines - 1, name);
    seen.push(ends);
  }
  // The history may group several steps into one undo, so each stop only has to match some state
  // seen before.
  while (undo({ state, dispatch })) assert.ok(seen.includes(readLineEnds(state)));
  assert.deepEqual([readLineEnds(state), state.doc.lines], ["abc", 4]);
  while (redo({ state, dispatch }));
  assert.deepEqual([readLineEnds(state), state.doc.lines], ["a", 2]);
});
