/*
 * Checks the order in which a scope runs its cleanups, and what cancelling, failing and ending
 * twice do to them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { Scope } from "./scope.ts";

test("a scope runs each cleanup once, newest first, whichever of them fail", async () => {
  const scope = new Scope("test");
  const ran: string[] = [];
  scope.defer(() => ran.push("oldest"));
  scope.defer(() => ran.push("cancelled"))();
  const cancel = scope.defer(() => ran.push("cancelled while ending"));
  // Being newer, this runs first and cancels the cleanup above while the scope is already ending.
  scope.defer(cancel);
  scope.defer(() => assert.fail("throws"));
  scope.defer(() => Promise.reject(new Error("rejects")));
  scope.defer(() => nextTurn().then(() => ran.push("slow")));
  scope.defer(() => ran.push("newest"));

  void scope.end();
  await scope.end();
  // The slow cleanup comes last, so older ones do not wait for it, but end does.
  assert.deepEqual(ran, ["newest", "oldest", "slow"]);

  scope.defer(() => ran.push("too late"));
  assert.equal(ran.at(-1), "too late");
});
