import assert from "node:assert/strict";
import test from "node:test";
import { createTerminalWriteScheduler } from "./write-scheduler.ts";

/** Takes in what it was given only when told to, as the real terminal does in its own time. */
function createSlowTerminal() {
  const given: { text: string; onTaken?: () => void }[] = [];
  let taken = "";
  return {
    write: (text: string, onTaken?: () => void) => void given.push({ text, onTaken }),
    taken: () => taken,
    givenLengths: () => given.map(({ text }) => text.length),
    takeAll() {
      for (let next = given.shift(); next; next = given.shift()) {
        taken += next.text;
        next.onTaken?.();
      }
    },
  };
}

test("a flood reaches the terminal piece by piece, whole and in order, with steps in their places", async () => {
  const terminal = createSlowTerminal();
  const tasks: (() => void)[] = [];
  const output = createTerminalWriteScheduler(terminal, { maxChunkChars: 1000, runLater: (task) => tasks.push(task) });
  const flood = Array.from({ length: 2000 }, (_, line) => `${line}\r\n`).join("");
  const settled: string[] = [];
  const settle = (name: string) => () => void settled.push(name);

  void output.push(flood).then(settle("flood"));
  let textAtStep = "";
  void output.run(() => {
    textAtStep = terminal.taken();
  });
  void output.push("a").then(settle("echo"));
  assert.deepEqual(terminal.givenLengths(), [1000], "only one piece is with the terminal");

  while (terminal.givenLengths().length > 0) {
    assert.deepEqual(settled, []);
    terminal.takeAll();
    tasks.shift()?.();
  }
  await Promise.resolve();
  assert.equal(terminal.taken(), `${flood}a`);
  assert.equal(textAtStep, flood);
  assert.deepEqual(settled, ["flood", "echo"]);

  void output.push("b");
  assert.deepEqual(terminal.givenLengths(), [1], "in a quiet moment a short text goes there at once");
});

test("whoever waits for the terminal is released when it ends", async () => {
  const output = createTerminalWriteScheduler(createSlowTerminal());
  const waiting = [output.push("a"), output.push("b".repeat(100_000)), output.run(() => assert.fail("ran too late"))];
  output.dispose();
  await Promise.all([...waiting, output.push("c")]);
});
