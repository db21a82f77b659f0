/*
 * Runs saveConnection against stored data that is opened for these tests and removed afterwards.
 * The usual course is to store a record, load it into the page's state, read it back as the opened
 * version, edit the draft made from it and save both together. Results are mostly read through a
 * newly opened window, so that they show what was stored and not what this page remembers. The
 * tests share the data and the global window, and so must run one after another.
 */
import assert from "node:assert/strict";
import { after, beforeEach, test } from "node:test";
import type { Zyravik } from "../../../bridge/catalogue.ts";
import type { ConnectionConfig, JumpHostConfig } from "../../../bridge/records/connections.ts";
import { connection } from "../../../tests/support/records.ts";
import { openStoredData } from "../../../tests/support/stored-data.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { sortContainerNodes } from "../tree/tree-order.ts";
import { draftOfStoredConnection } from "./draft.ts";
import { saveConnection } from "./save-connection.ts";

const data = await openStoredData();
after(data.remove);
data.registerHandlers();
/**
 * Each call opens another page on the same data, which also lets a test act as a second window.
 */
const openWindow = () => data.openBridgedPage().zyravik;
/**
 * The code under test reaches the bridge through the global window, so this has to run before
 * anything uses it, and can be repeated to swap the bridge.
 */
const showWindow = (zyravik: Zyravik) => Object.assign(globalThis, { window: { zyravik } });
showWindow(openWindow());
const { store, system, vault } = window.zyravik;
// The tests seal secrets with encryptPassword, so the vault is set up before the first of them.
await vault.setupAuto();

const load = () => useConnectionStore.getState().loadConnections();
/**
 * Fails the test when the record is missing, so that callers needn't deal with undefined.
 */
const read = async (id: string): Promise<ConnectionConfig> => {
  const connections = await openWindow().store.getConnections();
  return connections.find((stored) => stored.id === id) ?? assert.fail(`${id} is not stored`);
};
const formOf = (stored: ConnectionConfig) => draftOfStoredConnection(stored).config;
const folder = (id: string, parentId: string | null, sortOrder: number) => ({
  id,
  name: id,
  parentId,
  expanded: false,
  sortOrder,
});

// Loading after the deletions empties the page's state too; otherwise records of the previous test
// would linger there.
beforeEach(async () => {
  await store.saveFolders([]);
  for (const { id } of await store.getConnections()) await store.deleteConnection(id);
  await load();
});

test("a secret left blank keeps its stored bytes, also behind another jump host that was deleted", async () => {
  const seal = (text: string) => system.encryptPassword(text);
  // The hops get no id here, and the last two have the same host, port and user, so those can't
  // tell them apart.
  const hop = async (host: string): Promise<JumpHostConfig> => ({
    host,
    port: 22,
    username: "u",
    authMethod: "publickey",
    privateKey: await seal(`key of ${host}`),
    passphrase: await seal(`words of ${host}`),
  });
  await store.saveConnection(
    connection({
      password: await seal("secret"),
      proxy: { type: "socks5", host: "proxy", port: 1080, username: "p", password: await seal("proxy") },
      proxyJump: [await hop("one"), await hop("two"), await hop("two")],
    }),
  );
  await load();
  const opened = await read("web");
  const edited = formOf(opened);
  // Sealed secrets begin with "portable:", so this shows that none of them reaches the form.
  assert.ok(!JSON.stringify(edited).includes("portable:"));

  // The third hop becomes the only one and gets a new host. Neither its place nor its host then
  // leads to its stored secrets, yet it must keep exactly those.
  const [, , third] = edited.proxyJump ?? [];
  await saveConnection({ ...edited, proxyJump: third && [{ ...third, host: "moved" }] }, opened);
  const saved = await read("web");
  assert.equal(saved.password, opened.password);
  assert.equal(saved.proxy?.password, opened.proxy?.password);
  const { privateKey, passphrase } = opened.proxyJump?.[2] ?? {};
  assert.deepEqual(
    saved.proxyJump?.map((jump) => [jump.host, jump.privateKey, jump.passphrase]),
    [["moved", privateKey, passphrase]],
  );
});

// The form shows either the password or the key, so saving a mere change of name must not clear
// the one that is out of sight.
test("a key and a password that a server wants together stay until another way to log in is chosen", async () => {
  const both = { password: await system.encryptPassword("secret"), privateKey: await system.encryptPassword("key") };
  await store.saveConnection(connection(both));
  await load();
  const opened = await read("web");
  await saveConnection({ ...formOf(opened), name: "renamed" }, opened);
  const { name, password, privateKey } = await read("web");
  assert.deepEqual({ name, password, privateKey }, { name: "renamed", ...both });
});

test("what another way of logging in used is forgotten, and typed secrets are stored sealed", async () => {
  await store.saveConnection(connection({ password: await system.encryptPassword("old secret") }));
  await load();
  const opened = await read("web");
  await saveConnection({ ...formOf(opened), authMethod: "publickey", privateKey: "new key" }, opened);
  // Only the part before the first colon is compared, since the sealed text itself can't be
  // predicted. The passphrase may be missing or empty; both count as none.
  const saved = await read("web");
  assert.deepEqual(
    [saved.password, saved.privateKey?.replace(/:.*/s, ""), saved.passphrase || ""],
    ["", "portable", ""],
  );

  // The const assertion makes the two lists read-only, which the record's type doesn't accept;
  // that is why they are given again below.
  const rdp = { type: "rdp", password: "typed", useAgent: true, proxyJump: [], tunnels: [] } as const;
  await saveConnection({ ...formOf(saved), ...rdp, tunnels: [], proxyJump: [] }, saved);
  const { privateKey, useAgent, proxyJump, password } = await read("web");
  // A remote desktop keeps neither the key nor the agent nor jump hosts, even though the edited
  // record asks for the agent.
  assert.deepEqual([privateKey, useAgent, proxyJump], ["", undefined, undefined]);
  assert.match(password ?? "", /^portable:/);
});

// The draft's passphrase is blank, which normally means keeping the stored one. With a new key it
// has to mean none.
test("a new key does not take over the passphrase of the old one", async () => {
  const [privateKey, passphrase] = [await system.encryptPassword("old key"), await system.encryptPassword("words")];
  await store.saveConnection(connection({ authMethod: "publickey", privateKey, passphrase }));
  await load();
  const opened = await read("web");
  await saveConnection({ ...formOf(opened), privateKey: "new key" }, opened);
  const saved = await read("web");
  assert.notEqual(saved.privateKey, privateKey);
  assert.equal(saved.passphrase, "");
});

test("the login of a proxy goes when both its fields are blank", async () => {
  const proxy = { type: "socks5", host: "proxy", port: 1080, username: "p", password: "safe:" } as const;
  await store.saveConnection(connection({ proxy }));
  await load();
  const opened = await read("web");
  // The draft already has a blank password, so clearing the user name leaves both blank.
  const edited = formOf(opened);
  await saveConnection({ ...edited, proxy: edited.proxy && { ...edited.proxy, username: undefined } }, opened);
  // The strict comparison would also fail on a username or password key that is present but
  // undefined, so both must be gone.
  assert.deepEqual((await read("web")).proxy, { type: "socks5", host: "proxy", port: 1080 });
});

test("a new connection lands where it was asked for, and is still there after a restart", async () => {
  // Folder b has place 4, between the connections x with 1 and y with 5: folders and connections
  // share one numbering.
  await store.saveFolders([folder("a", null, 0), folder("b", "a", 4)]);
  await store.saveConnections([
    connection({ id: "x", folderId: "a", sortOrder: 1 }),
    connection({ id: "y", folderId: "a", sortOrder: 5 }),
    connection({ id: "z" }),
  ]);
  await load();
  // Sorts as the tree does, from freshly read data; an empty container id stands for the top
  // level.
  const order = async (container: string) => {
    const [folders, connections] = await Promise.all([
      openWindow().store.getFolders(),
      openWindow().store.getConnections(),
    ]);
    return sortContainerNodes({ folders, connections }, container).map(({ value }) => value.id);
  };

  const added = await saveConnection(connection({ id: "last", folderId: "a" }), undefined);
  // One more than the highest place in the folder, which is the 5 of y.
  assert.equal(added.sortOrder, 6);
  assert.deepEqual(await order("a"), ["x", "b", "y", "last"]);

  // The record names folder b, but the neighbour x lies in a, and the neighbour's folder wins.
  const placed = await saveConnection(connection({ id: "after x", folderId: "b" }), undefined, "x");
  assert.equal(placed.folderId, "a");
  assert.deepEqual(await order("a"), ["x", "after x", "b", "y", "last"]);
  // The folder is opened in the tree, so that the new connection can be seen.
  assert.ok(useConnectionStore.getState().expandedFolderIds.includes("a"));

  // The place after a connection that is gone is the end of the folder.
  await saveConnection(connection({ id: "first", folderId: "b" }), undefined, "gone");
  assert.deepEqual(await order("b"), ["first"]);

  // A change of folder leads to the end of the new one; any other change leaves the place alone.
  const opened = await read("x");
  await saveConnection({ ...formOf(opened), folderId: undefined }, opened);
  assert.deepEqual(await order(""), ["a", "z", "x"]);
  const unmoved = await read("y");
  // Read here and not written as 5, because placing a connection after x may have renumbered those
  // behind it.
  const { sortOrder } = unmoved;
  await saveConnection({ ...formOf(unmoved), name: "renamed" }, unmoved);
  assert.equal((await read("y")).sortOrder, sortOrder);
});

test("an edit changes its own fields of what is stored by now", async () => {
  await store.saveConnection(connection());
  await load();
  const opened = await read("web");
  // While the form is open, a session learns the server's key, and another window changes the port.
  const key = { host: "192.0.2.1", port: 22, hash: "h", fingerprint: "f", acceptedAt: 1 };
  const other = openWindow();
  const [copy] = await other.store.getConnections();
  await other.store.saveConnection({ ...copy, port: 2200, knownHosts: [key] } as ConnectionConfig);
  await load();

  // The draft still has the old port and no server key. Only the name differs from the opened
  // version, so only the name may be written over what the other window stored.
  const edited = { ...formOf(opened), name: "renamed" };
  await saveConnection(edited, opened);
  const { name, port, knownHosts } = await read("web");
  assert.deepEqual(
    { name, port, hashes: knownHosts?.map(({ hash }) => hash) },
    { name: "renamed", port: 2200, hashes: ["h"] },
  );

  // With the record deleted elsewhere there is nothing left to merge into, so the edit is stored
  // as a whole record again, and just once.
  await other.store.deleteConnection("web");
  await saveConnection(edited, opened);
  assert.equal((await read("web")).name, "renamed");
  assert.equal(useConnectionStore.getState().connections.length, 1);
});

test("a refused order leaves the connection saved once, however often it's tried", async () => {
  await store.saveConnection(connection({ id: "x" }));
  await load();
  const { zyravik } = window;
  // Only the writing of several records at once is refused; saving a single one still works, so
  // the first attempt stops halfway.
  const saveConnections = () => Promise.reject(new Error("full"));
  showWindow({ ...zyravik, store: { ...store, saveConnections } });
  const record = connection({ id: "new" });
  await assert.rejects(saveConnection(record, undefined, "x"), /full/);
  showWindow(zyravik);
  // The second attempt uses the same id and must put the record in its place, 1 after the 0 of x,
  // without adding another.
  await saveConnection(record, undefined, "x");
  assert.deepEqual(
    useConnectionStore.getState().connections.map(({ id, sortOrder }) => [id, sortOrder]),
    [
      ["x", 0],
      ["new", 1],
    ],
  );
});
