import assert from "node:assert/strict";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { allFilesWritten } from "../utils/json-file.ts";
import { TransferStore } from "./transfer-store.ts";

const HOUR_MS = 3_600_000;
const record = (id: string, changes = {}) => ({
  ...{ id, sessionId: "s", remotePath: "/r", localPath: "/l", remoteSize: 9, remoteMtime: 1, direction: "download" },
  ...{ completedSegments: [], singleStreamOffset: 1, status: "paused", startedAt: 0 },
  lastUpdatedAt: Date.now() - 23 * HOUR_MS,
  ...changes,
});

test("a start keeps the sound records, hands over the old ones, and gets past a broken file", async (t) => {
  const directory = mkdtempSync(join(tmpdir(), "zyravik-records-"));
  t.after(() => rmSync(directory, { recursive: true }));
  const path = join(directory, "transfer-state.json");
  const records = {
    sound: record("sound"),
    old: record("old", { lastUpdatedAt: Date.now() - 25 * HOUR_MS }),
    extra: record("extra", { more: true }),
    segments: record("segments", { segmentCount: 65 }),
    misfiled: record("other"),
  };
  writeFileSync(path, JSON.stringify(records));
  assert.deepEqual(new TransferStore().load(path), [records.old]);
  await allFilesWritten();
  assert.deepEqual(JSON.parse(readFileSync(path, "utf8")), { sound: records.sound });

  for (const broken of ['{"sound":', "null"]) {
    writeFileSync(path, broken);
    assert.deepEqual(new TransferStore().load(path), []);
  }
});
