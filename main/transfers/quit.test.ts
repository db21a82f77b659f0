import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { after, test } from "node:test";
import { createPlaces, namesIn, startTransferCore } from "../../tests/support/transfers.ts";
import { waitUntil } from "../../tests/support/wait.ts";

const core = await startTransferCore({ after });
const { loadRepairs } = await import("../sftp/repairs.ts");
const { cleanupBeforeQuit } = await import("../utils/stop-at-quit.ts");

test("a quit notes what a folder upload has left on a server that is out of reach", async (t) => {
  loadRepairs();
  const window = await core.openWindow(t);
  const files = Array.from({ length: 100 }, (_, index) => [`item/${index}`, randomBytes(60_000)]);
  const places = createPlaces(core.server, Object.fromEntries(files));
  core.limitSpeed(300_000);
  const upload = window.start("upload", places, { isDirectory: true });
  const staged = () => namesIn(places.targetDir).filter((name) => name.endsWith(".part"));
  await waitUntil(() => staged().length > 10);
  core.server.freeze();
  await cleanupBeforeQuit();
  const repairs: { paths: { staging: string } }[] = Object.values(core.readJson("server-repairs.json"));
  const noted = new Set(repairs.map(({ paths }) => paths.staging));
  assert.deepEqual(
    staged().filter((name) => !noted.has(`${places.targetDir}/${name}`)),
    [],
  );
  assert.equal((await upload.result).ok, false);
});
