import assert from "node:assert/strict";
import { test } from "node:test";
import { formatListedSize, formatPermissions, mapDirectoryEntries, statEntry } from "./entries.ts";

test("sizes and permissions as the file list shows them", () => {
  const sizes = [0, 1023, 1536, 2047, 1048575, 1048576, 1234567, 2 ** 50];
  assert.deepEqual(sizes.map(formatListedSize), ["0 B", "1023B", "1.5K", "2K", "1024K", "1M", "1.18M", "1024T"]);
  const modes = [0o40755, 0o104640, 0o120777, 0o140751];
  assert.deepEqual(modes.map(formatPermissions), ["drwxr-xr-x", "-rw-r-----", "-rwxrwxrwx", "-rwxr-x--x"]);
});

const attrs = {
  size: 0,
  mode: 0,
  uid: 7,
  gid: 8,
  mtime: 0,
  isDirectory: false,
  isFile: false,
  isSymbolicLink: false,
};

test("what a server leaves out of a listing is shown as unknown", () => {
  const listed = [".", "..", "etc"].map((filename) => ({ filename, longname: "", attrs }));
  const shown = mapDirectoryEntries("/", listed).map((it) => [
    it.path,
    it.type,
    it.permissions,
    it.modifiedAtFormatted,
    it.owner,
    it.group,
  ]);
  assert.deepEqual(shown, [["/etc", "other", "-", "-", "7", "8"]]);
});

test("owners are shown by name where the server tells them as `ls` does", () => {
  for (const [longname, owners] of [
    ["-rw-r--r--    1 web      www            18 Dec 30 06:53 index", "web:www"],
    ["-rw-r--r-- ****/****      18 Dec 30 06:53 2026 index\n", "7:8"], // Erlang
  ] as const) {
    const [entry] = mapDirectoryEntries("/", [{ filename: "index", longname, attrs }]);
    assert.equal(`${entry?.owner}:${entry?.group}`, owners);
  }
});

test("a file's time follows the computer into another time zone", (t) => {
  const { TZ } = process.env;
  t.after(() => (TZ === undefined ? delete process.env.TZ : Object.assign(process.env, { TZ })));
  const hourIn = (zone: string) => {
    process.env.TZ = zone;
    return / (\d\d):/.exec(statEntry("/etc", { ...attrs, mtime: 1_767_268_800 }).modifiedAtFormatted)?.[1];
  };
  assert.equal(hourIn("UTC"), "12");
  const later = performance.now() + 60_001;
  t.mock.method(performance, "now", () => later);
  assert.equal(hourIn("Asia/Tokyo"), "21");
});
