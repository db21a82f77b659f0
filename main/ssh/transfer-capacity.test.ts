/*
 * Checks how one rate limit is split over the sessions that transfer files, how the slots for
 * chunked uploads are queued, and how long a transfer may take. Each case builds its own capacity
 * over recorded sessions, so nothing carries over between tests. What a worker would be told is
 * read from the messages recorded for its session.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { recordSessions } from "../../tests/support/recorded-session.ts";
import { SessionRequests } from "./requests.ts";
import { createTransferCapacity } from "./transfer-capacity.ts";

function openCapacity(...sessionIds: string[]) {
  const { table, sessions } = recordSessions(...sessionIds);
  const requests = new SessionRequests(table);
  return { requests, sessions, capacity: createTransferCapacity(table, requests) };
}

test("the speed limit is shared by the sessions that are transferring", async () => {
  const { requests, sessions, capacity } = openCapacity("a", "b", "idle");
  const limits = () =>
    sessions.map(({ messages }) => messages.flatMap((it) => (it.type === "set-rate-limit" ? [it.bytesPerSec] : [])));
  const upload = (sessionId: string) => {
    // Never awaited, since the request stays open until the returned function resolves it by the
    // id of the session's latest message.
    void requests.send(sessionId, { type: "sftp-put", path: "/a", localPath: "/b", transferId: "t" });
    const message = sessions.find(({ connection }) => connection.sessionId === sessionId)?.messages.at(-1);
    return () => requests.resolve((message as { id: number }).id);
  };
  capacity.setTransferRateLimit("1000");
  const [endFirst, endSecond, endOther] = [upload("a"), upload("a"), upload("b")];
  // "a" has the whole 1000 until "b" starts, then each gets 500. A second upload in "a" changes
  // nothing, as shares count sessions and not transfers.
  assert.deepEqual(limits(), [[1000, 500], [500], []]);
  assert.equal(sessions[1]?.messages.at(0)?.type, "set-rate-limit", "the limit comes before the transfer");
  endFirst();
  endOther();
  // An idle session gives up its share only in a `setImmediate` callback, so the new limits are
  // not there before this turn.
  await new Promise(setImmediate);
  assert.deepEqual(limits(), [[1000, 500, 1000], [500], []]);
  capacity.setTransferRateLimit(700);
  // All three values mean no limit, but only the first posts a 0, because an unchanged share is
  // not sent again.
  for (const none of [-5, "fast", 0]) capacity.setTransferRateLimit(none);
  assert.deepEqual(limits(), [[1000, 500, 1000, 700, 0], [500], []]);
  endSecond();
});

test("slots are given in the order of asking, and a cancelled job waits no longer", async () => {
  const { capacity } = openCapacity();
  const served: number[] = [];
  const jobs = [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10].map((number) => {
    const [stop, end] = [new AbortController(), Promise.withResolvers<void>()];
    const done = capacity.withChunkedSlot(stop.signal, () => {
      served.push(number);
      return end.promise;
    });
    return { stop, end, done };
  });
  // Jobs 0 to 7 hold the eight slots, so job 8 is first in line when it is aborted. The slot of
  // job 1 then goes to 9, and 10 still waits.
  jobs[8]?.stop.abort();
  await assert.rejects(async () => jobs[8]?.done);
  jobs[1]?.end.resolve();
  await new Promise(setImmediate);
  assert.deepEqual(served, [0, 1, 2, 3, 4, 5, 6, 7, 9]);
});

// Twice the expected time plus 30 s, within bounds: 10,485,760 / 20,480 is 512 s, which gives
// 1,054,000 ms. The third row comes to 230,000 ms and is raised to the minimum, the last is cut to
// the longest delay a timer can take.
for (const [limit, size, timeoutMs] of [
  [0, 10_485_760, 300_000],
  [20_480, 10_485_760, 1_054_000],
  [1_048_576, 104_857_600, 300_000],
  [20_480, undefined, 300_000],
  [102_400, 150_000_000_000, 2 ** 31 - 1],
] as const) {
  test(`${size} bytes at ${limit || "full"} speed may take ${timeoutMs} ms`, () => {
    const { capacity } = openCapacity();
    capacity.setTransferRateLimit(limit);
    assert.equal(capacity.transferTimeoutForSize(size), timeoutMs);
  });
}
