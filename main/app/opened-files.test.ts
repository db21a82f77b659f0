import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";

const home = mkdtempSync(join(tmpdir(), "zyravik-opened-"));
after(() => rmSync(home, { recursive: true }));
process.env.HOME = home;
process.env.ZYRAVIK_DEV_STORE_DIR = join(home, "data");
const { OpenedFiles } = await import("./opened-files.ts");

test("files that were opened are private; the next start removes them, but nothing that the user has changed", async () => {
  const former = join(home, ".zyravik", "tmp", "report.docx");
  mkdirSync(join(former, ".."), { recursive: true });
  mkdirSync(join(home, "data"));
  writeFileSync(former, "edited in an earlier version");

  const opened = new OpenedFiles();
  const directory = await opened.prepareDirectory();
  assert.equal(statSync(directory).mode & 0o777, 0o700);
  for (const name of ["only read.xlsx", "edited.xlsx"]) {
    writeFileSync(join(directory, name), "fetched");
    await opened.noteCopy(join(directory, name));
  }
  writeFileSync(join(directory, "edited.xlsx"), "with new figures");
  writeFileSync(join(directory, "chart.png"), "exported beside it");
  for (let start = 0; start < 2; start++) {
    await new OpenedFiles().prepareDirectory();
    const kept = readdirSync(directory).filter((name) => !name.startsWith("."));
    assert.deepEqual(kept.sort(), ["chart.png", "edited.xlsx"]);
  }
  assert.equal(readFileSync(join(directory, "edited.xlsx"), "utf8"), "with new figures");
  assert.equal(readFileSync(former, "utf8"), "edited in an earlier version");
});
