import assert from "node:assert/strict";
import test from "node:test";
import { RecentOutput } from "./recent-output.ts";

test("a full-screen program keeps its screen and modes when their beginning is long gone", () => {
  const output = new RecentOutput();
  for (const text of ["$ vi\r\n\x1b[?1049h\x1b[?1000;1006h\x1b[?25l", "\x1b[?10", "00l"]) output.add("a", text);
  // Each piece begins in the middle of a sequence.
  for (let line = 0; line < 40_000; line++) output.add("a", `1m\x1b[${line % 30};1Hline ${line}\x1b[3`);
  const text = output.read("a");
  assert.ok(text.length < 300_000);
  assert.ok(text.startsWith("\x1b[?1049h\x1b[?1006h\x1b[?25l\x1b[?1000l\x1b["));
  assert.ok(text.endsWith("line 39999\x1b[3"));

  output.add("a", "\x1bc$ ");
  for (let piece = 0; piece < 40; piece++) output.add("a", "x\r\n".repeat(5000));
  assert.ok(!output.read("a").includes("\x1b"), "a reset ends them");
});

test("of modes that no terminal knows none are kept, however many are named", () => {
  const output = new RecentOutput();
  for (let mode = 0; mode < 200_000; mode++) output.add("a", `\x1b[?${mode}h`);
  const kept = output.read("a").length;
  for (let mode = 200_000; mode < 600_000; mode++) output.add("a", `\x1b[?${mode}h`);
  assert.ok(output.read("a").length < kept + 10_000);
});
