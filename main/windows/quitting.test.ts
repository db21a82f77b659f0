import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { test } from "node:test";

test("services end in their order, and one that never ends does not keep the process", (t) => {
  const directory = fs.mkdtempSync(path.join(os.tmpdir(), "zyravik-quit-"));
  t.after(() => fs.rmSync(directory, { recursive: true }));
  const code = `
    import { forceQuit, keepUntilQuit } from ${JSON.stringify(path.join(import.meta.dirname, "quitting.ts"))};
    import { stopAtQuit } from ${JSON.stringify(path.join(import.meta.dirname, "../utils/stop-at-quit.ts"))};
    const stop = (stage, end = () => {}) => stopAtQuit(stage, () => (console.log(stage), end()));
    stop("sessions", () => new Promise(() => {}));
    stop("tunnels");
    stop("services", () => { throw new Error("not saved"); });
    stop("monitors");
    stop("files");
    keepUntilQuit({ tray: { destroy() { throw new Error("no tray"); } } });
    setInterval(() => {}, 1000); // a connection that stays open
    await forceQuit();`;
  const { signal, stdout } = spawnSync(process.execPath, ["--input-type=module", "-e", code], {
    env: { ...process.env, TMPDIR: directory, TEMP: directory, ZYRAVIK_DEBUG: "1" },
    encoding: "utf8",
  });
  assert.equal(signal, "SIGKILL");
  assert.deepEqual(stdout.match(/^\w+$/gm), ["monitors", "services", "tunnels", "sessions"]);
  assert.match(
    fs.readFileSync(path.join(directory, "zyravik-debug.log"), "utf8"),
    /services at quit failed: not saved/,
  );
  const log = fs.readFileSync(path.join(directory, "zyravik-quit.log"), "utf8");
  assert.deepEqual(log.match(/(?<=\] ).+/g), [
    "forceQuit ENTER isQuitting=false",
    "tray.destroy ERR: no tray",
    "force quit fallback",
  ]);
  const [start = NaN, , end = NaN] = (log.match(/\d{13}/g) ?? []).map(Number);
  assert.ok(end - start >= 4990, "the services had their time");
});
