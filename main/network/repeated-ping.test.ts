/*
 * Checks with a scripted `ping` that repeated pings of one host reuse a shell, and that a ping
 * without an answer ends in the no-reply result.
 */
import assert from "node:assert/strict";
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { test } from "node:test";
import { createHome } from "../../tests/support/browser.ts";
import { repeatedPing } from "./repeated-ping.ts";

const PATIENT_MS = 59_500;

test("one shell starts all pings of a host, and one that hangs counts as no reply", async (t) => {
  const folder = createHome(t);
  const log = path.join(folder, "log");
  // `$PPID` is the shell that started this ping, so equal numbers in the log mean that one shell
  // served several rounds.
  const script = `#!/bin/sh
    echo $PPID >>${log}
    case "$*" in *stuck.test) exec sleep 5 ;; esac
    echo "64 bytes from db.test: ttl=57 time=12.3 ms"`;
  writeFileSync(path.join(folder, "ping"), script, { mode: 0o755 });
  const { PATH } = process.env;
  process.env.PATH = `${folder}:${PATH}`;
  t.after(() => {
    process.env.PATH = PATH;
  });

  const reply = { latency: 12.3, ttl: 57 };
  for (let round = 0; round < 3; round += 1) assert.deepEqual(await repeatedPing("db.test", PATIENT_MS), reply);
  assert.equal((await repeatedPing("stuck.test", 500)).latency, -1);
  const shells = readFileSync(log, "utf8").trim().split("\n");
  // Just the three rounds for db.test count, since stuck.test is a different command and gets a
  // shell of its own.
  assert.equal(new Set(shells.slice(0, 3)).size, 1);
});
