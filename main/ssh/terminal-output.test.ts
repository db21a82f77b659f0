/*
 * Sends a flood and a prompt through TerminalOutput, first in slow mode and then at full speed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { TerminalOutput } from "./terminal-output.ts";

test("while a window opens, each flood has one small piece on its way, and all of it arrives in the end", async () => {
  const sent: string[] = [];
  const output = new TerminalOutput({ send: (_sessionId, text) => sent.push(text) > 0, hold: () => {} });
  const flood = Array.from({ length: 100_000 }, (_, index) => `${index}\n`).join("");
  output.setSlow(true);
  output.push("flood", flood);
  output.push("shell", "$ ");
  await nextTurn();
  assert.deepEqual([sent.length, sent[1]], [2, "$ "]);
  assert.ok((sent[0] as string).length < 10_000);

  output.setSlow(false);
  const pieces = [sent[0] as string];
  // The loop also visits the pieces that it appends. Acknowledging the first 4096 characters
  // releases four chunks of 65,536, and each full chunk acknowledged makes room for one more, so
  // 588,890 characters take ten pieces.
  for (const piece of pieces) {
    const before = sent.length;
    output.acknowledge("flood", piece.length);
    pieces.push(...sent.slice(before));
  }
  assert.equal(pieces.join(""), flood);
  assert.ok(pieces.length < 20);
});
