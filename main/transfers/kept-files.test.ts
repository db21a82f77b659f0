/*
 * Runs uploads and downloads against a live test server while something changes at the source, at
 * the target or in another window, and checks which files are left, under which names and with
 * which remarks. One core and one server serve all the tests, and so does the speed limit: it
 * holds until the next call of limitSpeed. A typical test slows the transfer down, waits until
 * some bytes have moved, interferes, lifts the limit and then compares the files on disk. The loop
 * over the two directions registers most tests twice; those after it concern links, windows and
 * folders that move.
 */
import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import fs from "node:fs";
import path from "node:path";
import { after, test } from "node:test";
import { mountCaselessDisk } from "../../tests/support/caseless-disk.ts";
import { doWork } from "../../tests/support/do-work.ts";
import { createPlaces, namesIn, startTransferCore, writeFiles } from "../../tests/support/transfers.ts";
import { waitUntil } from "../../tests/support/wait.ts";

const caselessDisk = mountCaselessDisk({ after });
const core = await startTransferCore({ after });
const { server, limitSpeed } = core;
// The import waits until the core has started; a static import would be evaluated before the first
// statement here.
(await import("../sftp/file-handlers.ts")).registerFileIpcHandlers();
process.env.XDG_DATA_HOME = core.directory; // for the trash

const CONTENT = randomBytes(3_000_000);
/** A speed limit, in bytes per second, with which no transfer ends before its test removes the limit. */
const CRAWL = 50_000;

/**
 * Gives the modification time in seconds with their fraction, whereas Node's stat gives
 * milliseconds.
 */
const versionOf = (file: string) => {
  const { size, mtimeMs } = fs.statSync(file);
  return { size, mtime: mtimeMs / 1000 };
};

for (const direction of ["upload", "download"] as const) {
  // The target of an upload is read through SFTP, which gives whole seconds: a file changed at
  // 1700000000.75 is seen there as 1700000000. A download sees the local file with its fraction.
  // With the wrong form, an unchanged target would look changed.
  const versionAt = (file: string) => {
    const { size, mtime } = versionOf(file);
    return { size, mtime: direction === "upload" ? Math.floor(mtime) : mtime };
  };

  test(`${direction}: what has come or changed at the target since the answer stays beside the new file`, async (t) => {
    const window = await core.openWindow(t);
    // Four cases: the target is absent or agreed to be replaced, and the transfer runs through or
    // is paused meanwhile. A resumed transfer has to compare the target with the first answer too,
    // not with what it finds on resuming.
    for (const [old, isPaused] of [
      [undefined, false],
      [undefined, true],
      ["old", false],
      ["old", true],
    ] as const) {
      const places = createPlaces(server, { item: CONTENT }, old ? { item: old } : {});
      limitSpeed(CRAWL);
      // Null states that nothing was at the target when the user answered. At the limit set above,
      // 3,000,000 bytes would take a minute, so the edit below comes long before the end.
      const transfer = window.start(direction, places, { seenTarget: old ? versionAt(places.to) : null });
      await transfer.moved(10_000);
      if (isPaused) await transfer.pause();
      fs.writeFileSync(places.to, "edited for hours");
      server.ownByUser(places.targetDir);
      limitSpeed(0);
      assert.deepEqual(await (isPaused ? transfer.resume() : transfer.result), { ok: true });
      // If the user agreed to replace a file, the new one gets the name and the edited one moves
      // to item.old. If nothing was there, the newcomer keeps the name and the transferred file
      // becomes item.new.
      const [arrived, other] = old ? [places.to, `${places.to}.old`] : [`${places.to}.new`, places.to];
      assert.ok(fs.readFileSync(arrived).equals(CONTENT));
      assert.equal(fs.readFileSync(other, "utf8"), "edited for hours");
      assert.deepEqual(namesIn(places.targetDir), ["item", old ? "item.old" : "item.new"]);
      // There is exactly one remark, and it ends with the path that has the suffix: item.old in
      // the one case, item.new in the other.
      const [remark, ...others] = transfer.row()?.remarks ?? [];
      assert.ok(remark?.endsWith(`: ${old ? other : arrived}`), remark);
      assert.deepEqual(others, []);
    }
  });

  test(`${direction}: a target that a service writes all the time is replaced without a question`, async (t) => {
    const window = await core.openWindow(t);
    for (const size of [100, CONTENT.length]) {
      const places = createPlaces(server, { item: CONTENT.subarray(0, size) }, { item: "log" });
      const seenTarget = versionAt(places.to);
      const writing = setInterval(() => fs.appendFileSync(places.to, "a line\n"), 10);
      t.after(() => clearInterval(writing));
      // Starts only when the target already differs from the version that was seen: that had the 3
      // bytes of "log", and the first line makes it 10.
      await waitUntil(() => fs.statSync(places.to).size > seenTarget.size);
      assert.deepEqual(await window.start(direction, places, { seenTarget }).result, { ok: true });
      clearInterval(writing);
      // The writer opens the file by its path each time, so after the replacement its lines land
      // behind the new content. Hence only the first bytes are compared.
      assert.ok(fs.readFileSync(places.to).subarray(0, size).equals(CONTENT.subarray(0, size)));
      assert.match(fs.readFileSync(`${places.to}.old`, "utf8"), /^log(a line\n)+$/);
    }
  });

  test(`${direction}: what is written all the time arrives as it is, and the user reads so`, async (t) => {
    const window = await core.openWindow(t);
    // Three ways of writing: the log grows, the database changes in place at a constant size, and
    // the report is emptied and written again, so that a reader may find it short.
    const writers: Record<string, (file: string) => void> = {
      log: (file) => fs.appendFileSync(file, "a line\n"),
      database: (file) => {
        const database = fs.openSync(file, "r+");
        fs.writeSync(database, randomBytes(100), 0, 100, 5000);
        // Each write sets another whole second, 1500000001, then 1500000002 and so on. Writes
        // within the same second would otherwise look alike where fractions are dropped.
        fs.futimesSync(database, 1, 1_500_000_000 + ++writes);
        fs.closeSync(database);
      },
      "report that is written anew": (file) => fs.writeFileSync(file, CONTENT.subarray(0, 1_000_000 + ++writes)),
    };
    // May stand below the functions that use it, because they run only from the timer, after this
    // line.
    let writes = 0;
    for (const [kind, write] of Object.entries(writers)) {
      const places = createPlaces(server, { item: CONTENT });
      const writing = setInterval(write, 5, places.from);
      t.after(() => clearInterval(writing));
      // At this speed 3,000,000 bytes take about 0.3 seconds, time for dozens of writes at
      // intervals of 5 ms.
      limitSpeed(10_000_000);
      const transfer = window.start(direction, places, { seenTarget: null });
      assert.deepEqual(await transfer.result, { ok: true }, kind);
      clearInterval(writing);
      // The log and the database never shrink, so less than the original length would mean lost
      // data. The report may be caught just after it was emptied, so no length is demanded of it.
      assert.ok(fs.statSync(places.to).size >= (kind.startsWith("report") ? 0 : CONTENT.length), kind);
      // One state of the report may arrive whole.
      if (!kind.startsWith("report")) assert.match(transfer.row()?.remarks?.[0] ?? "", /有变化，已按当时/, kind);
    }
  });

  test(`${direction}: what has come into a folder meanwhile stays beside the new file, and its row says so`, async (t) => {
    const window = await core.openWindow(t);
    // The folder is missing at first in one case and already holds another file in the other.
    for (const target of [{}, { "item/other": "old" }] as Record<string, string>[]) {
      const places = createPlaces(server, { "item/file": CONTENT, "item/more": "more" }, target);
      limitSpeed(CRAWL);
      const run = window.start(direction, places, { isDirectory: true });
      // Only "file" can pass this mark, as "more" has 4 bytes. By then the target folder exists,
      // which the write below needs.
      await waitUntil(() => run.files().some(({ transferred }) => transferred > 10_000));
      fs.writeFileSync(path.join(places.to, "file"), "written meanwhile");
      server.ownByUser(places.targetDir);
      limitSpeed(0);
      assert.deepEqual(await run.result, { ok: true });
      assert.equal(fs.readFileSync(path.join(places.to, "file"), "utf8"), "written meanwhile");
      assert.ok(fs.readFileSync(path.join(places.to, "file.new")).equals(CONTENT));
      assert.equal(fs.readFileSync(path.join(places.to, "more"), "utf8"), "more");
      await waitUntil(() => run.files().some(({ remarks }) => remarks?.[0]?.endsWith("file.new")));
    }
    // Nobody was asked about a folder.
    const places = () => createPlaces(server, { "item/file": "new" }, { "item/file": "old" });
    // A packed download puts the whole folder aside as item.new, while file by file only the file
    // in conflict gets another name, within the existing folder. Uploads are tried unpacked only.
    for (const packed of direction === "upload" ? [false] : [false, true]) {
      const { from, to, targetDir } = places();
      const run = window.start(direction, { from, to }, { isDirectory: true, packed, seenTarget: null });
      assert.deepEqual(await run.result, { ok: true });
      assert.equal(fs.readFileSync(path.join(to, "file"), "utf8"), "old");
      assert.equal(fs.readFileSync(path.join(targetDir, packed ? "item.new/file" : "item/file.new"), "utf8"), "new");
    }
  });

  test(`${direction}: a source that is rewritten at the same length arrives as it is then`, async (t) => {
    const window = await core.openWindow(t);
    // The length stays equal, so the size cannot reveal the change.
    const next = randomBytes(CONTENT.length);
    for (const isFolder of [false, true]) {
      const places = createPlaces(server, isFolder ? { "item/file": CONTENT } : { item: CONTENT });
      const file = isFolder ? "file" : "";
      limitSpeed(500_000);
      const transfer = window.start(direction, places, { isDirectory: isFolder });
      // Looks at the transfer's own row and at those of its files, so one condition serves both
      // the single file and the folder. More than 100,000 bytes of the old content have been moved
      // by then; a transfer that merely went on would mix both contents.
      await waitUntil(() => [transfer.row(), ...transfer.files()].some((row) => (row?.transferred ?? 0) > 100_000));
      const source = fs.openSync(path.join(places.from, file), "r+");
      fs.writeSync(source, next);
      // A fixed time in the past differs from the original one even when compared in whole
      // seconds.
      fs.futimesSync(source, 1, 1_600_000_000);
      fs.closeSync(source);
      limitSpeed(0);
      assert.deepEqual(await transfer.result, { ok: true });
      assert.ok(fs.readFileSync(path.join(places.to, file)).equals(next));
    }
  });

  test(`${direction}: on a disk that ignores case, a mirror keeps what is only written otherwise`, async (t) => {
    const window = await core.openWindow(t);
    const places = createPlaces(server, { "item/photos/sea.jpg": "the sea", "item/Index.html": "new" });
    const to = path.join(caselessDisk, direction);
    writeFiles(to, { "Photos/Sea.jpg": "old", "index.html": "old", "Extra/note": "extra" });
    const run = window.start(direction, { ...places, to }, { isDirectory: true, policy: "mirror" });
    assert.deepEqual(await run.result, { ok: true });
    // Lower case makes the check independent of which spelling the disk has kept. A mirror that
    // compared names exactly would take Photos/Sea.jpg for an extra file, and deleting it would
    // remove the photo just written.
    const names = namesIn(to).map((name) => name.toLowerCase());
    assert.deepEqual(new Set(names), new Set(["index.html", "photos/", "photos/sea.jpg"]));
    assert.equal(fs.readFileSync(path.join(to, "photos/sea.jpg"), "utf8"), "the sea");
  });

  test(`${direction}: of two files that a disk takes for one, the second does not replace the first`, async (t) => {
    const window = await core.openWindow(t);
    const { sourceDir } = createPlaces(server, { Makefile: "first", makefile: "second" });
    const to = (name: string) => path.join(caselessDisk, `${name}-${direction}`);
    const start = (name: string) =>
      window.start(direction, { from: path.join(sourceDir, name), to: to(name) }, { seenTarget: null }).result;
    // Both start together with the answer that nothing is there. Whichever finishes second has to
    // notice the first at the target, although its name is spelled otherwise.
    assert.deepEqual(await Promise.all(["Makefile", "makefile"].map(start)), [{ ok: true }, { ok: true }]);
    // Leaves out the first letter, to find both spellings and any suffix added to them.
    const names = fs.readdirSync(caselessDisk).filter((name) => name.includes(`akefile-${direction}`));
    const contents = names.map((name) => fs.readFileSync(path.join(caselessDisk, name), "utf8"));
    assert.deepEqual(contents.sort(), ["first", "second"]);
  });
}

test("a mirror keeps a link that stands for a wanted folder, and what it leads to", async (t) => {
  const window = await core.openWindow(t);
  const places = createPlaces(server, { "item/uploads/new": "new" }, { "item/": "", "storage/old": "old" });
  fs.symlinkSync("../storage", path.join(places.to, "uploads"));
  // Both links lead to the same folder, but the source has only "uploads". The mirror must remove
  // "extra" as a link, without emptying the folder behind it.
  fs.symlinkSync("../storage", path.join(places.to, "extra"));
  const run = window.start("upload", places, { isDirectory: true, policy: "mirror" });
  assert.deepEqual(await run.result, { ok: true });
  assert.deepEqual(fs.readdirSync(places.to), ["uploads"]);
  assert.ok(fs.lstatSync(path.join(places.to, "uploads")).isSymbolicLink());
  // "new" was written through the link, and "old" stays although the source has no such file.
  assert.deepEqual(namesIn(path.join(places.targetDir, "storage")), ["new", "old"]);
});

test("a transfer is left alone by other windows while its session is open", async (t) => {
  const [owner, other] = [await core.openWindow(t), await core.openWindow(t)];
  const places = createPlaces(server, { item: CONTENT });
  limitSpeed(CRAWL);
  const transfer = owner.start("download", places);
  await transfer.moved(10_000);
  await transfer.pause();
  limitSpeed(0);
  const record = core.transferStore.get(transfer.id);
  assert.ok(record);
  // A minute later, and with the same saved connection in both windows.
  const now = Date.now();
  // The current time is read once, so the clock stands at one minute after it here, and at two
  // minutes for the calls of the other window.
  t.mock.method(Date, "now", () => now + 60_000);
  core.transferStore.save({ ...record, connectionId: undefined, status: "interrupted" });
  const listed = async () => (await other.sftp.getResumableTransfers(other.session.id)).map(({ id }) => id);
  t.mock.method(Date, "now", () => now + 120_000);

  assert.ok(!(await listed()).includes(transfer.id));
  // Discarding raises no error but has no effect, as the record checked below shows; resuming is
  // refused with a message.
  await other.sftp.discardResumableTransfers(other.session.id, [transfer.id], true);
  await assert.rejects(other.sftp.resume(other.session.id, transfer.id), /另一个窗口/);
  assert.ok(core.transferStore.get(transfer.id));

  // Closing the owner's session releases the transfer, and the other window can then list and
  // finish it.
  await owner.page.zyravik.ssh.disconnect(owner.session.id, true);
  await waitUntil(async () => (await listed()).includes(transfer.id));
  assert.deepEqual(await other.sftp.resume(other.session.id, transfer.id), { ok: true });
  assert.ok(fs.readFileSync(places.to).equals(CONTENT));
});

test("a paused upload follows its folder, and leaves nothing there when it is cancelled", async (t) => {
  const window = await core.openWindow(t);
  for (const end of ["resume", "cancel"] as const) {
    const places = createPlaces(server, { item: CONTENT });
    limitSpeed(500_000);
    const upload = window.start("upload", places);
    await upload.moved();
    await upload.pause();
    const target = `${places.targetDir} renamed`;
    await doWork(window.page.zyravik, window.session.id, { kind: "rename" }, { path: places.targetDir, target });
    limitSpeed(0);
    await upload[end]();
    // The joined names must match exactly, so a leftover partial file fails the check: "item"
    // alone after resuming, nothing after cancelling.
    await waitUntil(() => namesIn(target).join() === (end === "resume" ? "item" : ""));
  }
});

test("a paused upload stays in its place when the folder is moved to another disk, and leaves nothing there", async (t) => {
  const window = await core.openWindow(t);
  const places = createPlaces(server, { item: CONTENT }, { other: "moved" });
  const disk = path.join(places.root, "disk");
  // A rename cannot cross file systems, so the move to this mount has to copy the files and delete
  // the originals.
  server.runInside('mkdir "$1" && mount -t tmpfs -o mode=777 disk "$1"', disk);
  limitSpeed(500_000);
  const upload = window.start("upload", places);
  await upload.moved();
  await upload.pause();
  limitSpeed(0);
  const item = { path: places.targetDir, target: `${disk}/target` };
  const { succeeded } = await doWork(window.page.zyravik, window.session.id, { kind: "move" }, item);
  assert.equal(succeeded.length, 1);
  // "other" has gone to the new disk; the one name left belongs to the paused upload.
  assert.equal(namesIn(places.targetDir).length, 1);
  await upload.cancel();
  await waitUntil(() => namesIn(places.targetDir).length === 0);
});
