/*
 * Tests the end of the program while transfers are running and something no longer responds. The
 * first test needs a process of its own, since that process has to die; the second calls the
 * cleanup directly and reads the notes it has saved. Both use the server of one shared core.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join, resolve } from "node:path";
import { after, test } from "node:test";
import { createPlaces, namesIn, startTransferCore } from "../../tests/support/transfers.ts";
import { waitUntil } from "../../tests/support/wait.ts";

const core = await startTransferCore({ after });
const { loadRepairs } = await import("../sftp/repairs.ts");
const { cleanupBeforeQuit } = await import("../utils/stop-at-quit.ts");

test("a quit ends the program though a local drive does not answer", async (t) => {
  const files = Array.from({ length: 100 }, (_, index) => [`item/${index}`, randomBytes(10_000)]);
  const { from, to } = createPlaces(core.server, { ...Object.fromEntries(files), "item/last": "x" });
  const directory = mkdtempSync(join(tmpdir(), "zyravik-quit-"));
  t.after(() => rmSync(directory, { recursive: true }));
  const script = resolve("tests/support/quit-with-dead-drive.ts");
  const program = spawn(process.execPath, [script, directory, JSON.stringify(core.server.connection()), from, to]);
  t.after(() => program.kill("SIGKILL"));
  // The event gives the exit code and the signal: the program was killed and returned no code. The
  // hook above cannot be the cause, as it runs after the test.
  assert.deepEqual(await once(program, "exit"), [null, "SIGKILL"]);
});

test("a quit notes what a folder upload has left on a server that is out of reach", async (t) => {
  loadRepairs();
  const window = await core.openWindow(t);
  // 6,000,000 bytes at 300,000 per second take about 20 seconds, so the upload is still busy when
  // the server freezes.
  const files = Array.from({ length: 100 }, (_, index) => [`item/${index}`, randomBytes(60_000)]);
  const places = createPlaces(core.server, Object.fromEntries(files));
  core.limitSpeed(300_000);
  const upload = window.start("upload", places, { isDirectory: true });
  const staged = () => namesIn(places.targetDir).filter((name) => name.endsWith(".part"));
  await waitUntil(() => staged().length > 10);
  core.server.freeze();
  await cleanupBeforeQuit();
  // Either the whole folder is noted, or each file that is left there.
  const repairs: { paths: Record<string, string> }[] = Object.values(core.readJson("server-repairs.json"));
  // A note on a folder covers the files whose names begin with its prefix; otherwise the full path
  // must match.
  const isNoted = (name: string) =>
    repairs.some(({ paths: { directory, prefix = "", staging } }) =>
      directory === places.to ? basename(name).startsWith(prefix) : staging === `${places.targetDir}/${name}`,
    );
  // Comparing lists instead of a count makes a failure show the names that were not noted.
  assert.deepEqual(
    staged().filter((name) => !isNoted(name)),
    [],
  );
  assert.equal((await upload.result).ok, false);
});
