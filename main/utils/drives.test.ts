/*
 * Tests how a drive limits and gives up its operations, with `setTimeout` mocked and promises
 * resolved by hand as the disk's answers. Both tests get the same `Drive` for `/`, so the three
 * places that the first leaves taken stay taken in the second.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { DRIVE_TIMEOUT_MS, driveOf } from "./drives.ts";

test("a drive that does not answer takes four places, is given up, and is used again once it answers", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  // One tick, however long, runs one check, as the next is scheduled from the time already
  // reached. Giving up takes two silent checks, hence two halves.
  const pass = (ms: number) => {
    for (let half = 0; half < 2; half++) t.mock.timers.tick(ms / 2);
  };
  const drive = await driveOf("/");
  const use = (operation: () => Promise<string>) => drive.run("/stick/photo", "read", operation);
  const answers = Array.from({ length: 6 }, () => Promise.withResolvers<string>());
  let started = 0;
  const waiting = answers.map(({ promise }) => {
    const result = use(() => {
      started += 1;
      return promise;
    });
    return assert.rejects(result, { kind: "timeout", message: "本机磁盘没有响应: /stick/photo" });
  });
  assert.equal(started, 4);
  pass(DRIVE_TIMEOUT_MS.read);
  await Promise.all(waiting);
  await assert.rejects(
    use(async () => "too early"),
    { kind: "timeout" },
  );
  // A write may have to wait much longer.
  const write = drive.run("/stick/film", "write", async () => "written");

  // The reads that were given up still hold all four places, so the write waits until one of them
  // answers, which also lets reads start again.
  answers[0]?.resolve("late");
  assert.equal(await write, "written");
  await new Promise(setImmediate);
  for (let attempt = 0; attempt < 2; attempt++) {
    assert.equal(await use(async () => "again"), "again");
    pass(2 * DRIVE_TIMEOUT_MS.read);
  }
  assert.equal(started, 4, "what was given up does not happen later");
});

test("a drive is not given up because the computer has slept", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const drive = await driveOf("/");
  const answer = Promise.withResolvers<string>();
  const reading = drive.run("/photo", "read", () => answer.promise);
  t.mock.timers.tick(3_600_000); // On waking up, the timers come before what the disk has read.
  answer.resolve("read");
  assert.equal(await reading, "read");
});
