/*
 * Feeds one sample of terminal output to a new ShellWatch per test and checks on mocked timers
 * when it becomes ready. A time of 0 means at once, and infinity means not at all.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ShellWatch } from "./shell-watch.ts";

for (const [output, readyAfterMs] of [
  ["Last login: today\r\ntester$ ", 0],
  ["\x1b]0;root@web: ~\x07\x1b[01;32mroot@web\x1b[00m:~# \x1b[K", 0],
  ["~/shop main\r\n❯ ", 0],
  ["C:\\Users\\tester>", 0],
  ["\x1b[?2004h[10:42 tester]", 0],
  ["\x1b[?1h\x1b=\x1b[H\x1b[2Jtop - 10:42:13 up 9 days\r\n", 0],
  ["[10:42 tester]", 5000],
  ["Restart all services? [y/N] ", 5000],
  ["", 10_000],
  ["\x1b[?25l[###] 3 of 3 layers\x1b[?25h\r\nDeploying to 3 servers...\r\n", Number.POSITIVE_INFINITY],
] as const) {
  test(`a shell is awaited for ${readyAfterMs} ms after ${JSON.stringify(output)}`, (t) => {
    t.mock.timers.enable({ apis: ["setTimeout"] });
    const showRemark = t.mock.fn();
    const shell = new ShellWatch(showRemark);
    shell.start();
    if (output) shell.noteOutput(output);
    // Stops one millisecond early, so that the next tick hits the exact limit. Infinity is capped
    // at an hour, far beyond the 15 seconds after which the remark appears.
    if (readyAfterMs > 0) t.mock.timers.tick(Math.min(readyAfterMs, 3_600_000) - 1);
    assert.equal(shell.isReady, readyAfterMs === 0);
    t.mock.timers.tick(1);
    assert.equal(shell.isReady, readyAfterMs < Number.POSITIVE_INFINITY);
    assert.equal(showRemark.mock.callCount(), shell.isReady ? 0 : 1);
  });
}
