import assert from "node:assert/strict";
import { test } from "node:test";
import { type Line, LineWindow } from "./line-window.ts";

test("a stream's window is renewed by whole bytes, as the server is told", () => {
  const window = new LineWindow({ share: 0.37, watch() {} } as Line);
  const renewals = Array.from({ length: 5 }, (_, index) => window.renew(index, 1_000_000));
  assert.deepEqual(renewals.map(Math.floor), renewals);
});
