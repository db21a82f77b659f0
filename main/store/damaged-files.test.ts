/*
 * Runs the real stores against a temporary data directory and checks what happens to files that
 * are missing, damaged, unreadable, linked or not writable. Each test puts a file or folder in
 * place, uses a store, then looks at the file left behind and at what was reported as set aside.
 * The tests share one directory and run in order, so some need the files that earlier ones left
 * there.
 */
import assert from "node:assert/strict";
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { after, beforeEach, test } from "node:test";
import { DEFAULT_SETTINGS } from "../../bridge/records/default-settings.ts";
import { openStoredData } from "../../tests/support/stored-data.ts";
import { type FileSetAside, onFileSetAside } from "../utils/set-aside.ts";

const data = await openStoredData();
after(data.remove);
const { colorSchemeStore, commandHistoryStore, connectionStore, quickCmdStore, settingsStore } = data.stores;
const inDirectory = (name: string) => path.join(data.directory, name);

let reported: FileSetAside[] = [];
// The listener stays for the whole run. It pushes to whatever list the variable holds at that
// moment, so giving the variable a new list before each test is enough to start afresh.
onFileSetAside((file) => reported.push(file));
beforeEach(() => {
  reported = [];
});
const keptText = ({ keptAs }: FileSetAside) => readFileSync(keptAs, "utf8");

test("a first start finds the defaults, and leaves a file that holds them", async () => {
  assert.deepEqual(await settingsStore.get(), DEFAULT_SETTINGS);
  await settingsStore.save(await settingsStore.get());
  assert.deepEqual(data.readJson("settings.json"), DEFAULT_SETTINGS);
  assert.equal((await colorSchemeStore.getAll()).length, 8);
  assert.deepEqual(reported, []);
});

const entry = { cmd: "ls", sessionId: "s", sessionName: "", time: 1 };
// Each row holds a file, its damaged content and a use of the store that ends in a write. The
// contents range from cut-off JSON and an empty file to valid JSON of the wrong shape.
for (const [name, content, use] of [
  ["connections.json", '{"connections": {"a"', () => connectionStore.emptyTrash()],
  ["quickcmds.json", "", () => quickCmdStore.saveCommands([])],
  ["colorschemes.json", "[]", () => colorSchemeStore.reset()],
  ["commandHistory.json", '{"history": 5}', () => commandHistoryStore.appendAll([entry])],
  ["quickcmds.json", '{"commands": {}, "groups": "of a later version"}', () => quickCmdStore.saveCommands([])],
] as const) {
  test(`a damaged ${name} (${content}) is kept under a dated name and reported once`, async () => {
    writeFileSync(inDirectory(name), content);
    await use();
    // The second use meets the file that the first one wrote, so it must not report anything more.
    await use();
    assert.deepEqual(
      reported.map((file) => path.basename(file.path)),
      [name],
    );
    assert.ok(reported[0]);
    // The name ends in a date and time without colons, as in 2026-01-31T08-15-00.json, with room
    // for one more digit after the seconds.
    assert.match(reported[0].keptAs, /\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d(-\d)?\.json$/);
    assert.equal(keptText(reported[0]), content);
    assert.doesNotThrow(() => data.readJson(name));
  });
}

test("quick commands that lie in a plain list are no damage", async () => {
  const command = { id: "c", name: "c", command: "ls", parameters: [], createdAt: 1 };
  data.writeJson("quickcmds.json", { commands: [command] });
  await quickCmdStore.saveAll([...(await quickCmdStore.getAll()), { ...command, id: "d" }], []);
  // The list must have become an object keyed by id. Had it stayed a list, the keys would be "0"
  // and "1" instead of "c" and "d".
  assert.deepEqual(Object.keys(data.readJson("quickcmds.json").commands), ["c", "d"]);
  assert.deepEqual(reported, []);
});

test("a file that cannot be read is no empty file", async () => {
  // Without the force option this throws when there is no such file, so it relies on an earlier
  // test having written connections.json.
  rmSync(inDirectory("connections.json"));
  // A directory under the file's name makes reading fail with an error other than "not found".
  // Both the read and the change must pass that on instead of starting from empty content.
  mkdirSync(inDirectory("connections.json"));
  await assert.rejects(connectionStore.getAll());
  await assert.rejects(connectionStore.emptyTrash());
  rmSync(inDirectory("connections.json"), { recursive: true });
  assert.deepEqual(await connectionStore.getAll(), []);
});

test("a section of the settings that breaks the rules is replaced, and the old file is kept", async () => {
  // The empty bookmark path and the theme "blue" break the rules. The terminal section merely
  // lacks keys, and its unknown key "later" has to survive.
  const sftp = { ...DEFAULT_SETTINGS.sftp, bookmarks: { a: ["/srv", ""] } };
  const terminal = { fontSize: 20, later: { kept: true }, customBackgroundImages: [] };
  data.writeJson("settings.json", { ...DEFAULT_SETTINGS, theme: "blue", terminal, sftp });
  const settings = await settingsStore.get();
  assert.deepEqual([settings.theme, settings.sftp], ["light", DEFAULT_SETTINGS.sftp]);
  assert.deepEqual(settings.terminal, { ...DEFAULT_SETTINGS.terminal, ...terminal }, "what is missing is filled in");
  // Reading alone has already written the repaired settings back, which is why the second read
  // below adds no report.
  assert.deepEqual(data.readJson("settings.json"), settings);
  assert.ok(reported[0]);
  assert.deepEqual(JSON.parse(keptText(reported[0])).sftp.bookmarks, { a: ["/srv", ""] });
  await settingsStore.get();
  assert.equal(reported.length, 1);
});

test("settings that are unusable as a whole go to the trash once", async () => {
  // The theme is valid here, yet the overlong version makes the whole file unusable, so even the
  // theme falls back to its default.
  data.writeJson("settings.json", { ...DEFAULT_SETTINGS, theme: "dark", lastSeenVersion: "1".repeat(65) });
  // Two reads at the same time must share one recovery; a second one would show up as another
  // entry in the trash list.
  const [settings] = await Promise.all([settingsStore.get(), settingsStore.get()]);
  assert.deepEqual(settings, DEFAULT_SETTINGS);
  assert.deepEqual(data.trashed, [inDirectory("settings.json")]);
  assert.deepEqual(data.readJson("settings.json"), DEFAULT_SETTINGS);
});

test("settings that the user keeps elsewhere, with a link in their place, stay there", async () => {
  const elsewhere = inDirectory("dotfiles");
  mkdirSync(elsewhere);
  renameSync(inDirectory("settings.json"), path.join(elsewhere, "settings.json"));
  // The link's target is relative to the folder that holds the link, so it leads to the file just
  // moved into dotfiles.
  symlinkSync("dotfiles/settings.json", inDirectory("settings.json"));
  await settingsStore.save({ ...(await settingsStore.get()), theme: "dark" });
  // Reading the moved file directly shows that the save went through the link and did not put a
  // new file in its place.
  assert.equal(JSON.parse(readFileSync(path.join(elsewhere, "settings.json"), "utf8")).theme, "dark");
});

test("a save that cannot be written fails, and the file holds what it held", async () => {
  await connectionStore.saveFolders([{ id: "f", name: "f", parentId: null, expanded: true }]);
  const stored = data.readText("connections.json");
  const moved = `${data.directory}-moved`;
  renameSync(data.directory, moved);
  // With a plain file where the directory was, no path below it can be created, so the write fails
  // whatever the user's permissions are.
  writeFileSync(data.directory, "a file in the place of the folder");
  await assert.rejects(connectionStore.saveFolders([]));
  rmSync(data.directory);
  renameSync(moved, data.directory);
  assert.equal(data.readText("connections.json"), stored);
  // The store must also still answer with the one folder, so the refused change has not stuck in
  // memory.
  assert.equal((await connectionStore.getFolders()).length, 1);
  assert.deepEqual(
    readdirSync(data.directory).filter((name) => name.endsWith(".tmp")),
    [],
  );
});
