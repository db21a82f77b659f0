/*
 * Runs the real installer in a child process on a small installation made of shell scripts, then
 * judges it by the files it leaves and by what the start script prints. Each case builds a fresh
 * installation, packs a release from it and lets the installer end before it reads the records.
 * Two tests preload a module that changes `node:fs/promises` in the child, so that a kill or a
 * full disk strikes at a chosen moment.
 */
import assert from "node:assert/strict";
import { execFileSync, spawnSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import test, { type TestContext } from "node:test";
import { createZipArchiveSync, ZipEntry } from "node:zlib";
import { writeStarter } from "../../../scripts/release/starter.ts";
import { createHome } from "../../../tests/support/browser.ts";
import { waitUntil } from "../../../tests/support/wait.ts";
import { readProgress, readUpdateFailure, stateFilesIn } from "../state-files.ts";

/** An application that prints its version from both of its files, and leaves a trace of having been started. */
const applicationFiles = (version: string, lastLine = "") => ({
  "app/node": `#!/bin/sh\necho ${version} $(cat "$1")\ntouch "$(dirname "$0")/../../started-${version}"\n${lastLine}`,
  "app/main/app/launch.js": version,
});
/**
 * extractEntry makes a file executable only if its entry has an execute bit, so without this mode
 * the unpacked `app/node` could not be started.
 */
const entriesOf = (files: Record<string, string>) =>
  Object.entries(files).map(([name, text]) => ZipEntry.createSync(name, Buffer.from(text), { mode: 0o755 }));
const zipOf = (entries: ZipEntry[]) => Buffer.concat([...createZipArchiveSync(entries)]);

function createInstallation(t: TestContext) {
  const home = createHome(t);
  const installDir = path.join(home, "program");
  const dataDir = path.join(installDir, "data");
  for (const [name, text] of Object.entries({ ...applicationFiles("old"), "data/connections.json": "mine" })) {
    mkdirSync(path.dirname(path.join(installDir, name)), { recursive: true });
    writeFileSync(path.join(installDir, name), text, { mode: 0o755 });
  }
  writeStarter(installDir);
  const starter = path.join(installDir, "zyravik");
  const files = stateFilesIn(dataDir);
  const [packagePath, configPath] = [path.join(home, "package.zip"), path.join(home, "config.json")];
  const places = {
    installDir,
    packagePath,
    extractDir: path.join(dataDir, "new"),
    backupRoot: path.join(home, "backup"),
  };
  return {
    home,
    installDir,
    ...files,
    // The added last line makes the new start script differ from the installed one, so the
    // installer has to replace it. Call this before install(), because it reads the script that is
    // installed at that moment.
    release: (lastLine = "") =>
      entriesOf({ ...applicationFiles("new", lastLine), zyravik: `${readFileSync(starter, "utf8")}# new\n` }),
    install(archive: Buffer, nodeOptions: string[] = []) {
      writeFileSync(packagePath, archive);
      writeFileSync(
        configPath,
        JSON.stringify({ ...places, ...files, currentVersion: "1.0.0", targetVersion: "2.0.0" }),
      );
      // Node takes the options before the script for itself, so the configuration path stays at
      // `process.argv[2]`, where main.ts and a preloaded module read it.
      return spawnSync(process.execPath, [...nodeOptions, path.join(import.meta.dirname, "main.ts"), configPath]);
    },
    /** Starts what is installed now. */
    start() {
      assert.equal(readFileSync(path.join(dataDir, "connections.json"), "utf8"), "mine");
      return execFileSync(starter, { encoding: "utf8" }).trim();
    },
  };
}

/** Each phase begins with a rename, that of the progress file, and so does each step of the exchange. */
const killAfterRename = (count: number) => `data:text/javascript,
  import fs from "node:fs/promises"; import { syncBuiltinESMExports } from "node:module";
  const { rename } = fs; let renames = 0;
  fs.rename = async (...paths) => { await rename(...paths); if (++renames === ${count}) process.kill(process.pid, "SIGKILL"); };
  syncBuiltinESMExports();`;

test("wherever the installer is killed, one whole version starts with its data", (t) => {
  const outcomes = new Set<string>();
  // The first run is killed after one rename, the next after two, and so on, until a run has fewer
  // renames than `count` and ends by itself.
  for (let count = 1, wasKilled = true; wasKilled; count++) {
    const program = createInstallation(t);
    wasKilled = program.install(zipOf(program.release()), ["--import", killAfterRename(count)]).signal === "SIGKILL";
    // This is read before start(), because the start script itself renames `app.old` back when a
    // kill has left no `app`.
    const hasApplication = existsSync(path.join(program.installDir, "app"));
    outcomes.add(`${hasApplication ? "" : "restored "}${program.start()}`);
    if (wasKilled) continue;
    assert.equal(readProgress(program.progressPath)?.phase, "done");
    assert.deepEqual(readdirSync(program.installDir).sort(), ["app", "data", "zyravik"]);
    assert.equal(existsSync(program.inProgressPath), false);
  }
  // The set keeps the order of first appearance: kills before the exchange, between its two
  // renames, and after them. Of the two printed words, one comes from `app/node` and the other
  // from `launch.js`, so a mixture would show up as `old new`.
  assert.deepEqual([...outcomes], ["old old", "restored old old", "new new"]);
});

/** The disk is full for as long as the extracted files lie on it. */
const DISK_FILLED_BY_EXTRACTION = `data:text/javascript,
  import fs from "node:fs/promises"; import { existsSync, readFileSync } from "node:fs"; import { syncBuiltinESMExports } from "node:module";
  const { extractDir } = JSON.parse(readFileSync(process.argv[2]));
  for (const name of ["open", "writeFile"]) {
    const write = fs[name];
    fs[name] = async (...args) => {
      if (existsSync(extractDir) && args[1] !== "r") throw Object.assign(new Error("ENOSPC"), { syscall: "write" });
      return write(...args);
    };
  }
  syncBuiltinESMExports();`;

test("a disk that the update has filled is reported as the reason", async (t) => {
  const program = createInstallation(t);
  program.install(zipOf(program.release()), ["--import", DISK_FILLED_BY_EXTRACTION]);
  // The error has a `syscall`, so extractPackage passes it on without the prefix `Invalid
  // package`. The record can be written only because recover() deletes `extractDir` first, which
  // ends the simulated shortage.
  assert.partialDeepStrictEqual(readUpdateFailure(program.failurePath), { reason: "ENOSPC", rolledBack: true });
  assert.equal(readProgress(program.progressPath)?.phase, "failed");
  await waitUntil(() => existsSync(path.join(program.home, "started-old")));
});

type Release = ReturnType<typeof createInstallation>["release"];
// The first four packages fail during extraction, so the rollback has nothing to undo. The last
// one is exchanged completely and fails when launched, so `app` and the start script must both be
// put back. `slice(1)` drops `app/node`, the first entry.
for (const [what, pack, reason] of [
  ["is no archive", () => Buffer.from("text"), /^Invalid package/],
  [
    "leads out of its folder",
    (release) => zipOf([...release(), ...entriesOf({ "../connections.json": "" })]),
    /unsafe path/,
  ],
  ["holds a link", (release) => zipOf([...release(), ZipEntry.createSymlink("app/link", "/")]), /unsafe path/],
  ["lacks the program", (release) => zipOf(release().slice(1)), /does not contain Zyravik\.exe/],
  ["fails at once", (release) => zipOf(release("exit 3")), /新版本无法启动（退出码 3）/],
] satisfies [string, (release: Release) => Buffer, RegExp][]) {
  test(`after a package that ${what}, the old version is started and can say why`, async (t) => {
    const program = createInstallation(t);
    assert.equal(program.install(pack(program.release)).status, 0);
    const failure = readUpdateFailure(program.failurePath);
    assert.match(failure?.reason ?? "", reason);
    assert.partialDeepStrictEqual(failure, { rolledBack: true, targetVersion: "2.0.0" });
    assert.partialDeepStrictEqual(readProgress(program.progressPath), { phase: "failed", reason: failure?.reason });
    assert.equal(existsSync(program.inProgressPath), false);
    // This has to come before start(), which would leave the same trace itself and so hide an
    // installer that started nothing.
    await waitUntil(() => existsSync(path.join(program.home, "started-old")));
    assert.equal(program.start(), "old old");
    assert.doesNotMatch(readFileSync(path.join(program.installDir, "zyravik"), "utf8"), /# new/);
  });
}
