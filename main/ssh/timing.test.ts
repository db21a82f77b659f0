/*
 * Checks the time limits of sessions on mocked timers: retries after a loss, the watchdog of a
 * silent link, timeouts of requests and transfers, and the staggered resuming of terminals. The
 * tests take their links from recordSessions, move the clock with tick, and compare what was
 * posted or how a promise settled. Messages from a worker are imitated by calling the handlers in
 * `requests.routes`. Only setTimeout is mocked, so performance.now still gives real time.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { recordSessions } from "../../tests/support/recorded-session.ts";
import { ReconnectBackoff } from "./reconnect-backoff.ts";
import { SessionRequests } from "./requests.ts";
import type { SessionLink } from "./session-table.ts";
import { createTerminals } from "./terminals.ts";
import { armWatchdog } from "./watchdog.ts";

const oneSession = () => {
  const { table, sessions } = recordSessions("only");
  const { connection, messages } = sessions[0] as { connection: SessionLink; messages: { id: number }[] };
  return { table, connection, messages };
};

test("a lost session is tried eight times with growing delays, and anew after it was there again", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { connection } = oneSession();
  const attempts: number[] = [];
  const backoff = new ReconnectBackoff((_, isWanted) => attempts.push(Number(isWanted())));
  const delays: unknown[] = [];
  // The ninth round gets no retry, hence the undefined delay and the tick of 0.
  for (let attempt = 1; attempt <= 9; attempt++) {
    const retry = backoff.schedule(connection, { isForced: false });
    delays.push(retry?.delay);
    t.mock.timers.tick(retry?.delay ?? 0);
  }
  assert.deepEqual(delays, [1000, 2000, 4000, 8000, 15_000, 30_000, 30_000, 30_000, undefined]);
  assert.deepEqual(attempts, Array(8).fill(1));
  // Giving up has also cleared the count, so the next loss starts again at one second.
  assert.deepEqual(backoff.schedule(connection, { isForced: false }), { attempts: 1, delay: 1000 });

  // This cancels the retry that was just scheduled: a minute later there are still eight attempts.
  backoff.reset("only");
  t.mock.timers.tick(60_000);
  assert.equal(attempts.length, 8);
  // Trying again cannot help with these kinds, so even a forced retry is refused.
  for (const kind of ["permanent", "authentication", "password-required", "passphrase-required"] as const) {
    assert.equal(backoff.schedule(connection, { kind, isForced: true }), undefined);
  }
  assert.ok(backoff.schedule(connection, { kind: "unreachable", isForced: true }));

  // A link that is lost right after its login is one more failed attempt.
  connection.connectedAt = performance.now();
  assert.equal(backoff.schedule(connection, { isForced: false })?.attempts, 2);
  // The login now lies more than a minute back, so the link counts as having been stable and the
  // count restarts.
  connection.connectedAt -= 61_000;
  assert.equal(backoff.schedule(connection, { isForced: false })?.attempts, 1);
  backoff.reset("only");
});

test("a link is dead after 90 silent seconds with a request waiting, and not because it was silent before", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { connection, messages } = oneSession();
  let [isWaiting, deadAfterMs] = [true, 0];
  const questions = {
    isWaiting: () => isWaiting,
    onDeadLink: (silentMs: number) => {
      deadAfterMs = silentMs;
    },
  };
  // Time passes in steps of 15 seconds, so that timers set by one step can fire in the next.
  const tick = (count: number) => {
    for (let done = 0; done < count; done++) t.mock.timers.tick(15_000);
  };
  armWatchdog(connection, questions);
  // Arming a link twice must not change the times below.
  armWatchdog(connection, questions);
  tick(4);
  assert.deepEqual(messages.at(-1), { type: "keepalive" }, "a silent link is probed");
  // This activity ends the first 60 silent seconds. The next tick notices it, five more make 75
  // seconds of silence, and only the seventh reaches 90.
  connection.activityCount += 1;
  tick(6);
  assert.equal(deadAfterMs, 0);
  tick(1);
  assert.equal(deadAfterMs, 90_000);

  deadAfterMs = 0;
  // With no request waiting, 150 silent seconds are no sign of a dead link, and the watchdog
  // leaves no timer behind.
  isWaiting = false;
  armWatchdog(connection, questions);
  tick(10);
  assert.deepEqual([deadAfterMs, connection.watchdogTimer], [0, undefined]);
});

test("a question's time stands still while its line is slow, but not for ever", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { table, messages } = oneSession();
  const requests = new SessionRequests(table);
  const outcomes: string[] = [];
  const ask = (name: string) =>
    requests.send("only", { type: "sftp-stat", path: `/${name}` }, 10_000).catch(() => outcomes.push(name));
  // Both questions go out at the same moment with 10 seconds each, but only the first will get a
  // reply to its keepalive.
  const asked = [ask("slow"), ask("silent")];
  const [{ id } = { id: 0 }] = messages;
  t.mock.timers.tick(5000);
  assert.deepEqual(messages[2], { type: "keepalive", id });
  t.mock.timers.tick(29_000);
  // The question had used 5000 ms when its keepalive went out, and the 29,000 ms until this reply
  // do not count. It therefore has 5000 ms left and fails at 39,000, while the other has failed by
  // 38,900.
  requests.routes["keepalive-reply"]({ type: "keepalive-reply", id });
  t.mock.timers.tick(4900);
  await asked[1];
  assert.deepEqual(outcomes, ["silent"]);
  t.mock.timers.tick(100);
  await asked[0];
  assert.deepEqual(outcomes, ["silent", "slow"]);
});

test("a transfer lives on while it or another of its session moves, and ends when all have gone silent", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { table, messages } = oneSession();
  const requests = new SessionRequests(table);
  const seen: number[] = [];
  const route = { transferId: "t", callback: ({ transferred }: { transferred: number }) => seen.push(transferred) };
  const transfer = { type: "sftp-put", path: "/a", localPath: "/b", transferId: "t" } as const;
  const moving = requests.send("only", transfer, 1000, route);
  // The rejection is awaited only at the end, but its handler has to be attached now, or Node
  // would report it as unhandled.
  const stalled = assert.rejects(requests.send("only", transfer, 1000, route), { kind: "timeout" });
  const [{ id } = { id: 0 }] = messages;
  // Each report comes 100 ms before the limit. Only the first transfer's id is used, yet the
  // second outlives 2700 ms because its session moves.
  for (const transferred of [1, 2, 3]) {
    t.mock.timers.tick(900);
    requests.routes["sftp-upload-progress"]({ type: "sftp-upload-progress", id, transferred });
  }
  // The final report is passed to the callback and also settles the request.
  requests.routes["sftp-upload-progress"]({ type: "sftp-upload-progress", id, transferred: 4, final: true });
  assert.equal(await moving, undefined);
  assert.deepEqual(seen, [1, 2, 3, 4]);
  assert.equal(requests.hasOpen(table.requireConnected("only")), true, "the one that waits is still there");
  // The silence passes in short steps here, unlike the single jump that stands for sleep in the
  // next test.
  for (const ms of [500, 500, 500]) t.mock.timers.tick(ms);
  await stalled;
});

test("a transfer lives on when the computer has slept for longer than it may be silent", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { table, messages } = oneSession();
  const requests = new SessionRequests(table);
  const route = { transferId: "t", callback: () => {} };
  const transfer = { type: "sftp-get", path: "/a", localPath: "/b", size: 2, transferId: "t" } as const;
  const moving = requests.send("only", transfer, 1000, route);
  const [{ id } = { id: 0 }] = messages;
  // The jump is far beyond the limit of 1000 ms, but the request must survive it until the
  // progress message has been handled.
  t.mock.timers.tick(3_600_000); // On waking up, the timers come before what the server has sent.
  requests.routes["sftp-download-progress"]({ type: "sftp-download-progress", id, transferred: 1 });
  t.mock.timers.tick(900);
  requests.resolve(id);
  await moving;
});

test("after a window has moved the sessions go on one after another, unless the next move has begun", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { table, sessions } = recordSessions("a", "b", "c");
  const { operations } = createTerminals(table);
  const told = () => sessions.map(({ messages }) => messages.map(({ type }) => type.replace("-data", "")).join(" "));
  operations.pauseAllData();
  // The worker is already paused, so this posts nothing. It only adds a second reason, which
  // outlasts the general resume.
  operations.holdOutput("b", true); // The page of this session is slow as well.
  operations.resumeAllData();
  // The resumes are due after 0, 40 and 80 ms. By now the first has run, the second found its
  // session still held, and the third is pending.
  t.mock.timers.tick(50);
  assert.deepEqual(told(), ["pause resume", "pause", "pause"]);
  // This cancels the pending resume of "c", which therefore stays paused and is not told so twice.
  operations.pauseAllData();
  t.mock.timers.tick(1000);
  assert.deepEqual(told(), ["pause resume pause", "pause", "pause"]);
  operations.resumeAllData();
  t.mock.timers.tick(80);
  // The last reason for holding "b" ends here, so its worker is resumed at once, without a timer.
  operations.holdOutput("b", false);
  assert.deepEqual(told(), ["pause resume pause resume", "pause resume", "pause resume"]);
});
