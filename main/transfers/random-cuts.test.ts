/*
 * Cuts transfers at random moments, by a pause or a lost link, and goes on until each file has
 * arrived. After every cut the target must hold either the whole old or the whole new content. At
 * the end the copy must be equal and the store without records.
 */
import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { readFileSync, rmSync } from "node:fs";
import { after, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { startDelayRelay } from "../../tests/support/delay-relay.ts";
import { seededRandom } from "../../tests/support/seeded-random.ts";
import { assertCopied, createPlaces, startTransferCore } from "../../tests/support/transfers.ts";
import { waitUntil } from "../../tests/support/wait.ts";

const CUTS = Number(process.env.TEST_CUTS ?? 8);

const core = await startTransferCore({ after });
const { server } = core;
// With some latency, many blocks are in flight and arrive out of order.
const { port } = await startDelayRelay({ after }, { port: server.port, delayMs: 5, bytesPerSec: 60_000_000 });
/**
 * The relay listens on another port, and known hosts are recorded with their port, so the server's
 * keys are entered again for this one.
 */
const knownHosts = server.knownHosts.map((key) => ({ ...key, port }));

for (const direction of ["upload", "download"] as const) {
  test(`${direction}s cut at random moments by a pause or a lost link end equal and leave nothing`, async (t) => {
    const random = seededRandom(t);
    const window = await core.openWindow(t, server.connection({ port, knownHosts }));
    const counts = { paused: 0, disconnected: 0, resumed: 0, files: 0 };

    // Files that finish before they are cut do not count, so more files may follow. As one file
    // can be cut four times, the total may exceed the goal: 7 can become 11.
    while (counts.paused + counts.disconnected < CUTS) {
      const content = randomBytes(random(2) ? random(40_000_000) : random(600_000));
      const places = createPlaces(server, { item: content }, { item: "old" });
      let transfer = window.start(direction, places);
      let running = transfer.result;
      // After four rounds nothing interferes any more, and the transfer can finish.
      for (let cutsLeft = 4; ; cutsLeft--) {
        if (cutsLeft > 0) {
          await sleep(random(content.length > 600_000 ? 500 : 70));
          // A transfer that is paused in the queue gives no answer.
          await waitUntil(() => transfer.row() && transfer.row()?.status !== "queued");
          if (random(2)) await window.loseLink(server);
          else await transfer.pause().catch((error) => assert.match(error.message, /not owned/)); // It has ended.
        }
        const result = await running;
        if (result.ok) break;
        assert.ok(result.paused || result.disconnected, JSON.stringify(result));
        counts[result.paused ? "paused" : "disconnected"] += 1;
        const target = readFileSync(places.to);
        assert.ok(target.equals(content) || target.equals(Buffer.from("old")));

        const canResume = transfer.row()?.canResume;
        // Only a link lost before any byte was counted may leave nothing to resume; then the
        // transfer starts afresh.
        assert.ok(canResume || (result.disconnected && transfer.row()?.transferred === 0));
        if (canResume) counts.resumed += 1;
        else transfer = window.start(direction, places);
        running = canResume ? transfer.resume() : transfer.result;
      }
      await assertCopied(places);
      assert.deepEqual(core.transferStore.records(), []);
      // A file may have up to 40 MB, so each is removed before the next.
      rmSync(places.root, { recursive: true });
      counts.files += 1;
    }
    t.diagnostic(JSON.stringify(counts));
  });
}
