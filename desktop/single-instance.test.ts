/*
 * Checks that `claimSingleInstance` lets one holder at a time have a directory, and gives null to
 * a start that is turned away. The first test claims repeatedly within this process. The others
 * run holders as separate Node processes, which can be killed without a chance to release
 * anything. These print words to their output, and the tests wait for them before taking the next
 * step.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import path from "node:path";
import test from "node:test";
import { createHome } from "../tests/support/browser.ts";
import { waitUntil } from "../tests/support/wait.ts";
import { claimSingleInstance } from "./single-instance.ts";

test("a second start notifies the first instance and ends", async (t) => {
  // Longer than the system allows for a socket's whole path.
  const directory = path.join(createHome(t), "a folder with a long name".repeat(8));
  let starts = 0;
  const instance = await claimSingleInstance(directory, () => starts++);
  assert.ok(instance);
  // With `assert.fail` as its callback, the second claim would fail the test if it were notified
  // itself.
  assert.equal(await claimSingleInstance(directory, assert.fail), null);
  assert.equal(starts, 1);

  instance.release();
  const next = await claimSingleInstance(directory, () => {});
  assert.ok(next, "the place is free again");
  next.release();
});

test("a start during the end of another instance waits for it and takes its place", async (t) => {
  const directory = createHome(t);
  // `console.log` returns undefined, so the last callback prints "asked" and then returns true.
  // The interval keeps the process alive after its claim.
  const script = `
    import { claimSingleInstance } from ${JSON.stringify(path.join(import.meta.dirname, "single-instance.ts"))};
    await claimSingleInstance(${JSON.stringify(directory)}, () => {}, () => Boolean(console.log("asked")) || true);
    console.log("claimed");
    setInterval(() => {}, 1000);`;
  const former = spawn(process.execPath, ["--input-type=module", "-e", script], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  t.after(() => former.kill("SIGKILL"));
  let output = "";
  former.stdout.on("data", (text) => {
    output += text;
  });
  await waitUntil(() => output.includes("claimed"));
  let hasPlace = false;
  // Not awaited yet, so that `hasPlace` can be checked while the claim is pending.
  const next = claimSingleInstance(directory, () => {}).then((instance) => {
    hasPlace = true;
    return instance;
  });
  // Without this wait, `hasPlace` could be false merely because the claim had not reached the
  // former instance.
  await waitUntil(() => output.includes("asked"));
  assert.equal(hasPlace, false);
  former.kill("SIGKILL");
  const instance = await next;
  assert.ok(instance);
  instance.release();
});

test("after an instance was killed, exactly one of many starts takes its place", async (t) => {
  const directory = createHome(t);
  const script = `
    import { claimSingleInstance } from ${JSON.stringify(path.join(import.meta.dirname, "single-instance.ts"))};
    const instance = await claimSingleInstance(${JSON.stringify(directory)}, () => {});
    console.log(instance ? "claimed" : "refused");
    if (instance) setInterval(() => {}, 1000);`;
  const start = () => {
    const child = spawn(process.execPath, ["--input-type=module", "-e", script], {
      stdio: ["ignore", "pipe", "inherit"],
    });
    t.after(() => child.kill("SIGKILL"));
    const ended = new Promise((resolve) => child.on("exit", resolve));
    // Only the first output counts, since a promise ignores later calls of `resolve`.
    const answer = new Promise<string>((resolve) => child.stdout.on("data", (text) => resolve(String(text).trim())));
    return { child, ended, answer };
  };
  const first = start();
  assert.equal(await first.answer, "claimed");
  first.child.kill("SIGKILL");
  // The killed process must be gone before the others start, or they could still meet it.
  await first.ended;

  // The six starts overlap, and the winner keeps running, so that a slower one finds the place
  // taken.
  const answers = await Promise.all(Array.from({ length: 6 }, () => start().answer));
  assert.equal(answers.filter((answer) => answer === "claimed").length, 1, answers.join());
  await waitUntil(async () => (await claimSingleInstance(directory, assert.fail)) === null);
});
