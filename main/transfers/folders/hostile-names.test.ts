import assert from "node:assert/strict";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { test } from "node:test";
import { gzipSync } from "node:zlib";
import tar from "tar-stream";
import { namesIn } from "../../../tests/support/transfers.ts";
import { resolveArchiveEntryPath } from "./local-paths.ts";
import { findPathCollisions } from "./path-case.ts";
import { unpackArchive } from "./unpack.ts";

for (const [name, elsewhere, onWindows] of [
  ["a/./b", "/to/a/b", "C:\\to\\a\\b"],
  ["a\\b", "/to/a\\b", "C:\\to\\a\\b"],
  ["..\\up", "/to/..\\up", /越界/],
  ["D:\\x", "/to/D:\\x", /绝对路径/],
  ["a/../../up", /越界/, /越界/],
  ["/etc/passwd", /绝对路径/, /绝对路径/],
  ["a\0b", /无效路径/, /无效路径/],
] as const) {
  test(`the name ${JSON.stringify(name)} stays below its folder`, () => {
    for (const [isWindows, expected] of [
      [false, elsewhere],
      [true, onWindows],
    ] as const) {
      const resolve = () => resolveArchiveEntryPath(isWindows ? "C:\\to" : "/to", name, isWindows);
      if (typeof expected === "string") assert.equal(resolve(), expected);
      else assert.throws(resolve, expected);
    }
  });
}

test("names that differ only in case collide where the file system ignores it", () => {
  const paths = ["/to/README", "/to/Readme", "/to/other"];
  assert.deepEqual([findPathCollisions(paths, true), findPathCollisions(paths, false)], [["/to/Readme"], []]);
});

type Header = Parameters<ReturnType<typeof tar.pack>["entry"]>[0];
const link = (type: "link" | "symlink", name: string, linkname: string) => ({ type, name, linkname });
const ARCHIVES: [what: string, entries: Partial<Header>[], expected: RegExp | string[], cutAt?: number][] = [
  ["a name that climbs out", [{ name: "root/../../out" }], /归档路径越界/],
  ["a name longer than any path", [{ name: `root/${"x".repeat(10_000)}` }], /无效路径/],
  ["a name that the parser would be busy with", [{ name: `root/${"x".repeat(100_000)}` }], /无效路径/],
  ["a name beside the root", [{ name: "other/file" }], /不属于目标目录/],
  ["a file named twice", [{ name: "root/a" }, { name: "root/a" }], /冲突路径/],
  ["a hard link to a file outside", [link("link", "root/a", "/etc/passwd")], /不属于目标目录/],
  ["a cut end", [{ name: "root/a" }], /unexpected end/i, -20],
  [
    "a file behind a symbolic link",
    [link("symlink", "root/up", "../.."), { name: "root/up/a" }],
    ["root/", "root/up/", "root/up/a"],
  ],
];
for (const [what, entries, expected, cutAt] of ARCHIVES) {
  test(`an archive with ${what} writes nothing outside its folder`, async (t) => {
    const home = mkdtempSync(join(tmpdir(), "zyravik-unpack-"));
    t.after(() => rmSync(home, { recursive: true }));
    const pack = tar.pack();
    for (const header of entries) pack.entry(header as Header, header.type ? "" : "content".repeat(5000));
    pack.finalize();
    const [archivePath, directory] = [join(home, "archive"), join(home, "into")];
    writeFileSync(archivePath, gzipSync(await buffer(pack as never)).subarray(0, cutAt));

    const unpacking = unpackArchive({ archivePath, directory, rootName: "root", signal: t.signal, onFile() {} });
    if (expected instanceof RegExp) await assert.rejects(unpacking, expected);
    else assert.deepEqual(await unpacking.then(() => namesIn(directory)), expected);
    assert.deepEqual(
      namesIn(home).filter((name) => !name.startsWith("into/")),
      ["archive"],
    );
  });
}
