/*
 * Runs the update code against a simulated core, whose handlers answer the page's calls and whose
 * emitted events reach its listeners. The tests cover the phases of the store, the time at which
 * the progress window closes, the wording of failures and the choice of release notes. The steps
 * of the first test share one store, so each starts from the state that the step before has left.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { setImmediate } from "node:timers/promises";
import type { UpdateProgressRecord } from "../../bridge/records/services.ts";
import { core } from "../../tests/support/page-globals.ts";
import { friendlyUpdateFailureReason } from "./failure-reason.ts";
import { followInstaller } from "./follow-installer.ts";
import { notesAfterVersion } from "./release-notes/version-notes.ts";
import { bindUpdaterProgress, checkForUpdates, installUpdate, useUpdateStore } from "./update-store.ts";

test("a window follows the download of another one, and can install it", async (t) => {
  // The subscription starts at once; only the function that ends it is left for after the test.
  t.after(bindUpdaterProgress());
  const info = { hasUpdate: true, version: "2.0.0", changelog: "", url: "https://a.invalid/", sha256: "a".repeat(64) };
  core.emit("updater:on-progress", { stage: "downloading", percent: 120 });
  await checkForUpdates(); // would fail the test if it reached the core
  assert.partialDeepStrictEqual(useUpdateStore.getState(), { phase: "downloading", progress: 100 });
  core.emit("updater:on-progress", { stage: "downloaded", percent: 100, info, packagePath: "/a.zip" });
  // The message contains the path, so the error expected below also proves that the path from the
  // event was handed to the core.
  core.handlers["updater:install"] = async (file: string) => assert.fail(`cannot install ${file}`);
  await installUpdate();
  assert.partialDeepStrictEqual(useUpdateStore.getState(), { phase: "error", error: "cannot install /a.zip", info });

  core.handlers["updater:check"] = () => ({ ...info, hasUpdate: false });
  await checkForUpdates();
  assert.partialDeepStrictEqual(useUpdateStore.getState(), { phase: "idle", error: "", info: null, packagePath: "" });
});

// The third value is the number of the liveness question that gets a yes. Counting starts at 1, so
// 0 means that the answer is always no.
for (const [what, record, aliveAtAsk, closesAtMs] of [
  ["the new version lives", { phase: "done", launchedPid: 7 }, 3, 1950],
  ["the new version never answers", { phase: "done", launchedPid: 7 }, 0, 30_000],
  ["no process is named", { phase: "done" }, 0, 2000],
  ["the update has failed", { phase: "failed" }, 0, 300_000],
] satisfies [string, Omit<UpdateProgressRecord, "percent">, number, number][]) {
  test(`when ${what}, the progress window closes after ${closesAtMs} ms`, async (t) => {
    // Only setTimeout is simulated. The real setImmediate lets pending promises settle between two
    // ticks.
    t.mock.timers.enable({ apis: ["setTimeout"] });
    let asks = 0;
    core.handlers["updater:get-progress"] = () => ({ percent: 100, ...record });
    core.handlers["updater:is-process-alive"] = () => ++asks === aliveAtAsk;
    const close = t.mock.fn();
    t.after(followInstaller(() => {}, close));
    let elapsedMs = 0;
    // Time advances in steps of 50 ms, so 1950 ms takes 39 of them. If the window closes too late,
    // the loop stops one step past the limit and the comparison fails.
    for (t.mock.timers.tick(0); close.mock.callCount() === 0 && elapsedMs <= closesAtMs; elapsedMs += 50) {
      await setImmediate();
      t.mock.timers.tick(50);
    }
    assert.equal(elapsedMs, closesAtMs);
  });
}

test("a failure is explained by the first rule that fits", () => {
  // The first reason fits two rules, and the one for a failed rollback must win. The third fits
  // none, so its own text is kept without the leading space.
  const reasons = ["EPERM; rollback FAILED", "ENOENT, ENOTDIR", " ETIMEDOUT ", " ", null];
  assert.deepEqual(
    reasons.map((reason) => friendlyUpdateFailureReason(reason).slice(0, 4)),
    ["回滚失败", "更新目录", "ETIM", "未知原因", "未知原因"],
  );
});

test("release notes are those published after the last seen version, oldest first", () => {
  const notes = ["1.11.0", "1.10.0", "1.9.0.1", "1.9"].map((version) => ({
    version,
    items: [],
    released: version !== "1.11.0",
  }));
  const versionsAfter = (seen?: string) => notesAfterVersion(seen, notes).map(({ version }) => version);
  assert.deepEqual(versionsAfter("1.9.0"), ["1.9.0.1", "1.10.0"]);
  // The part "5-beta" is no plain number and counts as 0, so this version compares like 1.9.0.
  assert.deepEqual(versionsAfter("1.9.5-beta"), ["1.9.0.1", "1.10.0"]);
  assert.deepEqual([versionsAfter("1.10"), versionsAfter(""), versionsAfter()], [[], [], []]);
});
