import assert from "node:assert/strict";
import { test } from "node:test";
import { onWake } from "./sleep.ts";

test("a computer that slept is told from one that was only idle", (t) => {
  t.mock.timers.enable({ apis: ["setInterval", "Date"] });
  const wake = t.mock.fn();
  const stop = onWake(wake);
  const pass = (seconds: number) => {
    for (let second = 0; second < seconds; second += 1) t.mock.timers.tick(1000);
  };
  pass(300);
  assert.equal(wake.mock.callCount(), 0);

  t.mock.timers.setTime(Date.now() + 60_000);
  pass(30);
  assert.equal(wake.mock.callCount(), 1);

  stop();
  t.mock.timers.setTime(Date.now() + 60_000);
  pass(30);
  assert.equal(wake.mock.callCount(), 1);
});
