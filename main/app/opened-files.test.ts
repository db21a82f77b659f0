import assert from "node:assert/strict";
import { existsSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";

const home = mkdtempSync(join(tmpdir(), "zyravik-opened-"));
after(() => rmSync(home, { recursive: true }));
process.env.HOME = home;
process.env.ZYRAVIK_DEV_STORE_DIR = join(home, "data");
const { OpenedFiles } = await import("./opened-files.ts");

test("files that were opened are private, and gone after the next start", async () => {
  const former = join(home, ".zyravik", "tmp", "old.docx");
  mkdirSync(join(former, ".."), { recursive: true });
  mkdirSync(join(home, "data"));
  writeFileSync(former, "secret");

  const directory = await new OpenedFiles().prepareDirectory();
  assert.equal(statSync(directory).mode & 0o777, 0o700);
  writeFileSync(join(directory, "salaries.xlsx"), "secret");
  await new OpenedFiles().prepareDirectory();
  assert.deepEqual([join(directory, "salaries.xlsx"), former].filter(existsSync), []);
});
