import assert from "node:assert/strict";
import { mkdtempSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { test } from "node:test";
import { commitLocalStagingFile } from "./local-staging.ts";
import { createLocalStagingPath, resolveDiscardableStagingPath } from "./staging.ts";

test("only a staging name beside its destination may be discarded", () => {
  const destination = "/data/report.pdf";
  for (const id of ["", "../../etc", "传".repeat(100), "root:12"]) {
    const staging = createLocalStagingPath(destination, id);
    assert.equal(resolveDiscardableStagingPath(staging, destination), staging);
    for (const other of [staging.replace("/data", "/etc"), staging.replace(".part", ""), destination, undefined]) {
      assert.equal(resolveDiscardableStagingPath(other, destination), null);
    }
  }
});

test("a local staging file takes over the mode of a file, and replaces no directory or link", async (t) => {
  const directory = mkdtempSync(path.join(tmpdir(), "zyravik-staging-"));
  t.after(() => rmSync(directory, { recursive: true }));
  const at = (name: string) => path.join(directory, name);
  writeFileSync(at("secret"), "old", { mode: 0o600 });
  symlinkSync("secret", at("link"));
  writeFileSync(at("staged"), "new", { mode: 0o644 });

  await assert.rejects(commitLocalStagingFile(at("staged"), directory), /本机文件夹/);
  await assert.rejects(commitLocalStagingFile(at("staged"), at("link")), /本机符号链接/);
  await commitLocalStagingFile(at("staged"), at("secret"));
  await commitLocalStagingFile(at("secret"), at("fresh"));
  assert.deepEqual([readFileSync(at("fresh"), "utf8"), statSync(at("fresh")).mode & 0o777], ["new", 0o600]);
});
