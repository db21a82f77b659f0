/*
 * Checks what the in-memory core refuses from a page and how that shows. Each message goes through
 * `exchange`, which gives it to a fresh core and gathers the success flags of the replies and the
 * texts of the violations.
 */
import assert from "node:assert/strict";
import test from "node:test";
import type { PageMessage } from "../../bridge/wire.ts";
import { StandInCore } from "./stand-in-core.ts";

async function exchange(message: PageMessage) {
  const core = new StandInCore();
  const succeeded: boolean[] = [];
  const violations: string[] = [];
  core.send = (text) => succeeded.push(JSON.parse(text)[1]);
  // The default would throw in a microtask and fail the test that provokes the refusal.
  core.onViolation = (error) => violations.push(error.message);
  // With a handler present, the upload of `[42]` can only fail on its arguments.
  core.handlers["sftp:upload"] = () => {};
  await core.receive(JSON.stringify(message));
  return { succeeded, violations };
}

test("the stand-in core refuses what the real one would, and reports it", async () => {
  const refused: PageMessage[] = [
    [1, "no:such-channel", []],
    [1, "sftp:upload", [42]],
    [1, "system:clipboard-read", []],
    [1, "ssh:write", ["session", "a message is no request"]],
    [0, "ssh:resize", ["session", 0, 24]],
    [0, "ssh:connected", ["session"]],
  ];
  for (const message of refused) {
    const { succeeded, violations } = await exchange(message);
    // Id 0 gets no reply, so there only the violation shows the refusal.
    assert.deepEqual(succeeded, message[0] > 0 ? [false] : [], message[1]);
    assert.ok(violations[0]?.includes(message[1]), message[1]);
  }
});

test("a one-way message needs no handler, and a handler's failure is no violation", async () => {
  assert.deepEqual(await exchange([0, "ssh:write", ["session", "ls"]]), { succeeded: [], violations: [] });
  assert.deepEqual(await exchange([1, "ssh:reattach", ["unknown"]]), { succeeded: [false], violations: [] });
});
