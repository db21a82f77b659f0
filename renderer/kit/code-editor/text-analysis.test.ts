/*
 * Asks `TextAnalysis` about small texts and checks its answers, both the details and the refusal
 * of lines with too many pieces.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type Answer, TextAnalysis } from "./text-analysis.ts";

/**
 * A "|" in the text puts the cursor right after it; without one, `indexOf` gives -1 and the cursor
 * is at 0.
 */
async function analyse(text: string, language: string, to = text.length): Promise<Answer> {
  const analysis = await TextAnalysis.create({ text, language, tabSize: 2, indentUnit: "  " });
  const question = { changes: [], drawn: [{ from: 0, to }], head: text.indexOf("|") + 1 };
  let answer: Answer;
  // Repeating is harmless because the question carries no changes, and parsing goes on from where
  // it stopped.
  do answer = analysis.answer(question);
  while (answer === "unfinished");
  return answer;
}

test("the editor learns the colours, signs, folds, brackets and indentation of what it draws", async () => {
  const text = 'if (a) {|\n  b("\u200b");\n}';
  const answer = await analyse(text, "javascript");
  assert.ok(typeof answer === "object");
  const { marks, signs, folds, indent, commentTokens } = answer;
  assert.deepEqual(marks[0], { from: 0, to: 2, className: "tok-keyword" });
  assert.deepEqual(signs, [{ at: text.indexOf("\u200b"), code: 0x200b }]);
  // The fold runs from behind the "{" at 7 to just before the closing "}".
  assert.deepEqual(folds, [{ line: 0, from: 8, to: text.length - 1 }]);
  assert.deepEqual(
    [indent, commentTokens],
    [
      { at: 9, columns: 2 },
      { line: "//", block: { open: "/*", close: "*/" } },
    ],
  );
});

test("a line of more pieces than the browser lays out quickly is too much, unless only a part is drawn", async () => {
  for (const [text, language] of [
    [`[${"1,".repeat(3000)}1]`, "json"],
    ["\0".repeat(3000), ""],
  ] as const) {
    // 3001 coloured numbers, or 3000 signs, exceed the 2000 pieces allowed in a line; the first
    // 500 characters hold about 250 or 500.
    assert.equal(await analyse(text, language), "too much");
    assert.equal(typeof (await analyse(text, language, 500)), "object");
  }
});
