import "../../tests/support/page-globals.ts";
import assert from "node:assert/strict";
import test from "node:test";
import { onSessionReleased, releaseSession } from "./session-lifecycle.ts";

test("every listener runs although others throw or reject, until it unsubscribes", (t) => {
  t.mock.method(console, "warn", () => {});
  const released: string[] = [];
  t.after(onSessionReleased(() => assert.fail("a listener that throws")));
  t.after(onSessionReleased(() => Promise.reject(new Error("a listener that rejects"))));
  const unsubscribe = onSessionReleased((sessionId) => released.push(sessionId));
  releaseSession("first");
  unsubscribe();
  releaseSession("second");
  assert.deepEqual(released, ["first"]);
});
