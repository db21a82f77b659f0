/*
 * Exercises the connection store against a real data directory, through its public methods and,
 * where the stored form matters, through the JSON file itself. All tests share one store, and a
 * fixed library is put back before each of them. They cover what deleting, restoring and expiry do
 * to ids, names and folders, and that invalid entries outlive every kind of write.
 */
import assert from "node:assert/strict";
import { after, beforeEach, test } from "node:test";
import {
  type ConnectionConfig,
  type ConnectionFolder,
  connectionConfigSchema,
} from "../../bridge/records/connections.ts";
import { openStoredData } from "../../tests/support/stored-data.ts";

const data = await openStoredData();
after(data.remove);
const store = data.stores.connectionStore;
const WEEK_MS = 7 * 24 * 60 * 60 * 1000;

/**
 * The id doubles as the name, so a changed name or id shows up at once in a comparison.
 */
const connection = (id: string, folderId?: string): ConnectionConfig => ({
  id,
  name: id,
  type: "ssh",
  host: "h",
  port: 22,
  username: "",
  authMethod: "password",
  folderId,
  sortOrder: 1,
});
const folder = (id: string, parentId: string | null): ConnectionFolder => ({
  id,
  name: id,
  parentId,
  expanded: true,
  sortOrder: 1,
});

// Folders nest as top, root, then left and right. Saving folders and connections does not touch
// the trash, so it is emptied separately.
beforeEach(async () => {
  await store.emptyTrash();
  await store.saveFolders([
    folder("top", null),
    folder("root", "top"),
    folder("left", "root"),
    folder("right", "root"),
  ]);
  await store.saveAll([
    connection("a", "root"),
    connection("b", "left"),
    connection("c", "right"),
    connection("d", "top"),
  ]);
});

test("a deleted connection comes back as it was, or beside the one that has taken its place", async () => {
  await store.delete("b");
  await store.delete("a");
  await store.delete("nobody");
  // Newest first: "a" was deleted last and leads. The unknown id has added nothing.
  const [first, second] = await store.getTrash();
  assert.ok(first && second);
  assert.deepEqual(
    [first, second].map((item) => item.kind === "connection" && item.connection.id),
    ["a", "b"],
  );

  // Leaves "root" for "a" to return to, but drops "left", the folder of "b". Saving "a" anew then
  // occupies its id and name.
  await store.saveFolders([folder("root", null)]);
  await store.save(connection("a"));
  await store.restoreTrash(first.trashId);
  await store.restoreTrash(second.trashId);
  // Restored connections are appended, so the last two are these, in the order of the calls.
  const [restoredA, restoredB] = (await store.getAll()).slice(-2);
  assert.ok(restoredA && restoredB);
  assert.deepEqual([restoredA.name, restoredA.folderId, restoredA.sortOrder], ["a (恢复)", "root", undefined]);
  assert.notEqual(restoredA.id, "a");
  assert.deepEqual([restoredB.id, restoredB.name, restoredB.folderId], ["b", "b", undefined], "its folder has gone");
  assert.deepEqual(await store.getTrash(), []);
});

test("a connection with the longest name comes back beside the one that has taken its place", async () => {
  const longest = { ...connection("a"), name: "n".repeat(256) };
  await store.save(longest);
  await store.delete("a");
  await store.save(longest);
  await store.restoreTrash((await store.getTrash())[0]?.trashId ?? "");
  // The suffix has 5 characters, so the name is cut to 251 to stay at 256. Parsing throws if the
  // result breaks the schema.
  assert.equal(connectionConfigSchema.parse((await store.getAll()).at(-1)).name, `${"n".repeat(251)} (恢复)`);
});

test("a folder goes to the trash with all it holds and comes back with it", async () => {
  await store.trashFolder("root");
  assert.deepEqual(
    (await store.getAll()).map(({ id }) => id),
    ["d"],
  );
  assert.deepEqual(
    (await store.getFolders()).map(({ id }) => id),
    ["top"],
  );
  const [trashed] = await store.getTrash();
  assert.ok(trashed);

  // Takes the id "left" and removes "top", so the restored folder needs a new id and "root" has no
  // parent to return to.
  await store.saveFolders([folder("left", null)]);
  await store.restoreTrash(trashed.trashId);
  const [left, root, newLeft, right] = await store.getFolders();
  assert.ok(left && root && newLeft && right);
  assert.equal(left.id, "left", "the folder that has taken the name keeps it");
  assert.deepEqual(
    [root.id, root.parentId, newLeft.name, newLeft.parentId, right.parentId],
    ["root", null, "left", "root", "root"],
  );
  // "b" must follow its folder to the new id, while "a" and "c" keep theirs.
  const places = (await store.getAll()).map(({ id, folderId }) => [id, folderId]);
  assert.deepEqual(places, [
    ["d", "top"],
    ["a", "root"],
    ["b", newLeft.id],
    ["c", "right"],
  ]);
});

test("folders that hold each other go to the trash together", async () => {
  // Each of the two is the other's parent, so collecting what lies below "one" must stop at
  // folders already taken.
  await store.saveFolders([folder("one", "two"), folder("two", "one"), folder("other", null)]);
  await store.trashFolder("one");
  assert.deepEqual(
    (await store.getFolders()).map(({ id }) => id),
    ["other"],
  );
});

test("the trash keeps what was deleted for a week", async (t) => {
  // The clock stands still, so the ages below are exact to the millisecond when the store compares
  // them.
  t.mock.timers.enable({ apis: ["Date"], now: Date.now() });
  const item = (age: number) => ({
    trashId: `${age}`,
    kind: "connection",
    deletedAt: Date.now() - age,
    connection: connection("x"),
  });
  const content = data.readJson("connections.json");
  // An age of exactly a week has expired, and one millisecond less has not. The entry without a
  // kind or date is dropped too.
  data.writeJson("connections.json", {
    ...content,
    connection_trash: [item(WEEK_MS), item(WEEK_MS - 1), { trashId: "odd" }],
  });
  assert.deepEqual(
    (await store.getTrash()).map(({ trashId }) => trashId),
    [`${WEEK_MS - 1}`],
  );
  // Reading the trash also writes the shortened list back to the file.
  assert.equal(data.readJson("connections.json").connection_trash.length, 1);
});

test("a stored connection that breaks the rules is not shown, and survives every write", async () => {
  const content = data.readJson("connections.json");
  // Port 0 breaks the schema. The entry goes straight into the file, past the store's own checks.
  const odd = { ...connection("odd"), port: 0 };
  data.writeJson("connections.json", { ...content, connections: { odd, ...content.connections } });
  await store.save(connection("new"));
  await store.delete("a");
  await store.saveAll([connection("b")]);
  await store.clearSecrets();
  assert.deepEqual(
    (await store.getAll()).map(({ id }) => id),
    ["b"],
  );
  // Read from the file, because `getAll` hides the entry. It also outlives the `saveAll` in
  // `beforeEach`, so a test added after this one would still find it there.
  assert.equal(data.readJson("connections.json").connections.odd.port, 0);
});
