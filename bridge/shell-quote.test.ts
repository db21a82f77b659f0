import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import test from "node:test";
import { shellQuote } from "./shell-quote.ts";

test("a quoted text comes back whole, and has no backslash within quotes, where shells read it differently", () => {
  for (const text of ["x\\';echo ran;#", "a\\\\b\\", "it's $(echo ran) `echo ran` $&\n", ""]) {
    const word = shellQuote(text);
    assert.equal(execFileSync("sh", ["-c", `printf %s ${word}`], { encoding: "utf8" }), text);
    assert.match(word, /^('[^'\\]*'|\\['\\])+$/);
  }
});
