/*
 * Checks on real files how a finished file gets its destination's name and when a copy may be
 * deleted. The first test carries one file called report through a chain of steps, so each call
 * depends on what the previous one left on the disk. A version taken with lookAt is handed back
 * later, and a difference in size or time counts as a change.
 */
import assert from "node:assert/strict";
import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { test } from "node:test";
import { mountCaselessDisk } from "../../tests/support/caseless-disk.ts";
import { lookAt, placeFile, placeNewFileSync, removeUnchanged } from "./local-changes.ts";

/**
 * Only the kind is compared, so the wording of the message does not matter here.
 */
const isRefusal = { kind: "target-changed" };

test("a finished file replaces nothing that the user has not seen, and on any disk what has changed stays beside it", async (t) => {
  const folder = mkdtempSync(path.join(tmpdir(), "zyravik-changes-"));
  t.after(() => rmSync(folder, { recursive: true }));
  for (const disk of [folder, mountCaselessDisk(t)]) {
    const at = (name: string) => path.join(disk, name);
    const content = (name: string) => readFileSync(at(name), "utf8");
    const stage = (text: string) => writeFileSync(at("staged"), text, { mode: 0o644 });

    stage("new");
    await placeFile(at("staged"), at("report"), null);
    const seen = await lookAt(at("report"));
    stage("newer");
    // Nobody was asked about a file.
    await assert.rejects(placeFile(at("staged"), at("report"), null), isRefusal);
    // The refused attempt above has left the staged file in place, because it loses its old name
    // only once the new one has proved free.
    assert.throws(() => placeNewFileSync(at("staged"), at("report")), isRefusal);
    writeFileSync(at("report"), "edited meanwhile");
    // Each pass ends by restoring the edited text and occupying report.old, so the second pass has
    // to count on to report.old2. The edited text has 16 bytes and the seen version 3, so the
    // sizes alone reveal the change.
    for (const kept of [at("report.old"), at("report.old2")]) {
      stage("newer");
      assert.match((await placeFile(at("staged"), at("report"), seen)) ?? "", new RegExp(`保留在: ${kept}$`));
      assert.deepEqual([content("report"), readFileSync(kept, "utf8")], ["newer", "edited meanwhile"]);
      renameSync(kept, at("report"));
      writeFileSync(at("report.old"), "");
    }
    stage("newest");
    // A fresh look matches what is there, so no sentence comes back and no copy is kept.
    assert.equal(await placeFile(at("staged"), at("report"), await lookAt(at("report"))), undefined);
    assert.equal(content("report"), "newest");
    rmSync(at("report.old"));
    stage("last");
    placeNewFileSync(at("staged"), at("other"));
    assert.deepEqual([readdirSync(disk).sort(), content("other")], [["other", "report"], "last"]);
  }
});

test("a file takes over the mode of the one that it replaces, and takes no folder's or link's place", async (t) => {
  const folder = mkdtempSync(path.join(tmpdir(), "zyravik-changes-"));
  t.after(() => rmSync(folder, { recursive: true }));
  const at = (name: string) => path.join(folder, name);
  writeFileSync(at("secret"), "old", { mode: 0o600 });
  symlinkSync("secret", at("link"));
  writeFileSync(at("staged"), "new", { mode: 0o644 });
  // With null the refusal comes from the failed link, with undefined from checkTarget before
  // anything is tried. Both have to name the same obstacle.
  for (const seen of [null, undefined]) {
    await assert.rejects(placeFile(at("staged"), folder, seen), /本机文件夹/);
    await assert.rejects(placeFile(at("staged"), at("link"), seen), /本机符号链接/);
  }
  // The user knows only the name of the old file.
  await assert.rejects(placeFile(at("missing"), at("secret"), undefined), { path: at("secret") });
  await placeFile(at("staged"), at("secret"), undefined);
  assert.deepEqual([readFileSync(at("secret"), "utf8"), statSync(at("secret")).mode & 0o777], ["new", 0o600]);
});

test("a copy that the program has made is deleted only as long as nobody has changed it", async (t) => {
  const folder = mkdtempSync(path.join(tmpdir(), "zyravik-changes-"));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = path.join(folder, "report");
  writeFileSync(file, "fetched");
  const fetched = await lookAt(file);
  assert.ok(fetched);
  // Seven bytes become six, so the change shows even if both writes get the same time.
  writeFileSync(file, "edited");
  assert.equal(await removeUnchanged(file, fetched), false);
  assert.equal(await removeUnchanged(file, (await lookAt(file)) ?? fetched), true);
  assert.deepEqual(readdirSync(folder), []);
});
