/*
 * Runs the stored-data requests end to end: pages opened on one data directory save, read and
 * delete through the registered handlers, and the results are compared with what a page, a file or
 * another program then finds. Most tests open two pages and let one save from a copy that the
 * other has made stale. The tests share the directory and run in order, so records of earlier ones
 * remain; later tests therefore look for their own ids or save a whole list first.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import path from "node:path";
import { after, test } from "node:test";
import { defaultSchemes } from "../../bridge/records/color-schemes.ts";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import { openStoredData } from "../../tests/support/stored-data.ts";

const data = await openStoredData();
after(data.remove);
data.registerHandlers();

/**
 * `more` is spread last, so it can add fields or override these. Without it the connection has
 * neither a password nor known hosts, which the first test needs to see both arrive later.
 */
const connection = (id: string, more: object = {}): ConnectionConfig => ({
  id,
  name: id,
  type: "ssh",
  host: `${id}.example`,
  port: 22,
  username: "root",
  authMethod: "password",
  ...more,
});
const openPage = () => data.openBridgedPage().zyravik;
const knownHost = { host: "a.example", port: 22, hash: "h", fingerprint: "f", acceptedAt: 1 };

// Page two knows only a, b and c in their first state. Its late save may reorder and rename, but
// must not drop d, which it has never seen, bring back c, which it sends unchanged, or erase the
// password and host key that a has gained. That leaves b, d, a.
test("two windows save from old copies, and neither undoes what the other has stored", async () => {
  const [one, two] = [openPage(), openPage()];
  await one.store.saveConnections([connection("a"), connection("b"), connection("c")]);
  await one.vault.setupAuto();
  const [listOfOne, listOfTwo] = [await one.store.getConnections(), await two.store.getConnections()];

  // One window learns a host key and a password, adds a server and deletes another.
  const [a, b, c] = listOfOne;
  assert.ok(a && b && c && listOfTwo[1]);
  const password = await one.system.encryptPassword("new secret");
  await one.store.saveConnection({ ...a, password, knownHosts: [knownHost] }, a);
  await one.store.saveConnection(connection("d"));
  await one.store.deleteConnection("c");
  // The other has asked for the new list, and saves before it has that: the whole list, in another order and with one
  // name changed, as it knew it before.
  const asked = two.store.getConnections();
  // Built from the old copy of a, which has no password or known hosts. They are missing from
  // `before` too, so their absence is no change and the stored ones stay. The cast lets through
  // `algorithms`, whose content the type does not accept here.
  const renamed = { ...listOfTwo[0], name: "renamed", algorithms: { kex: ["x"] } } as never;
  await two.store.saveConnections([listOfTwo[1], renamed, c], listOfTwo);
  await asked;
  // A session that ends late writes into a connection that is deleted by now.
  await two.store.saveConnection({ ...c, lastConnectedAt: 5 }, c);

  const stored = await openPage().store.getConnections();
  assert.deepEqual(
    stored.map(({ id }) => id),
    ["b", "d", "a"],
  );
  const {
    name,
    password: storedPassword,
    knownHosts,
    algorithms,
  } = stored[2] as ConnectionConfig & { algorithms: unknown };
  assert.deepEqual(
    { name, storedPassword, knownHosts, algorithms },
    {
      name: "renamed",
      storedPassword: password,
      knownHosts: [knownHost],
      algorithms: { kex: ["x"] },
    },
  );
  assert.equal(stored[0]?.name, b.name);
  // Deleting has moved c to the trash, and the late save found it there: its time is updated
  // without c returning to the list.
  const [trashed] = await two.store.getConnectionTrash();
  assert.equal(
    trashed?.kind === "connection" && trashed.connection.lastConnectedAt,
    5,
    "the trash has the latest state",
  );
  // With the trash emptied, c exists nowhere. A save that names an earlier state of it is an edit
  // of something gone and is refused, not taken for a new connection.
  await one.store.emptyConnectionTrash();
  await assert.rejects(two.store.saveConnection({ ...c, name: "edited" }, c), /连接配置不存在/);

  // A list that names no known hosts keeps them in a single save; an empty list forgets them.
  assert.ok(stored[2]);
  const { knownHosts: _, ...withoutKnownHosts } = stored[2];
  await one.store.saveConnection(withoutKnownHosts);
  assert.equal((await one.store.getConnections())[2]?.knownHosts?.length, 1);
  await one.store.saveConnection({ ...withoutKnownHosts, knownHosts: [] });
  assert.deepEqual((await one.store.getConnections())[2]?.knownHosts, []);
});

test("a page can take a connection off its list that was stored without its empty fields", async () => {
  const { store } = openPage();
  await store.saveConnection(connection("bare"));
  const list = await store.getConnections();
  // What marks an entry as deleted is that `before` has it and the list does not. One missing from
  // both, like d in the first test, would stay.
  await store.saveConnections(
    list.filter(({ id }) => id !== "bare"),
    list,
  );
  assert.ok(!(await store.getConnections()).some(({ id }) => id === "bare"));
});

test("a page's requests take effect in their order, and what it has deleted it can save again", async () => {
  const { store } = openPage();
  await store.saveConnection(connection("kept"));
  const backup = await store.getConnections();
  // The requests are sent without waiting for each other, so only the order of arrival protects
  // them. If the deletion of "brief" overtook its saving, "brief" would remain; if the folder were
  // trashed before "inside" was saved into it, "inside" would.
  await Promise.all([
    store.saveConnection(connection("brief")),
    store.deleteConnection("brief"),
    store.saveFolders([{ id: "doomed", name: "doomed", parentId: null, expanded: true }]),
    store.saveConnection(connection("inside", { folderId: "doomed" })),
    store.trashFolder("doomed"),
    store.deleteConnection("kept"),
  ]);
  const findStored = async () =>
    (await openPage().store.getConnections()).map(({ id }) => id).filter((id) => /brief|inside|kept/.test(id));
  assert.deepEqual(await findStored(), []);
  // Saved without `before`, the backup is taken as it stands, so "kept" returns although it was
  // deleted a moment ago.
  await store.saveConnections(backup);
  assert.deepEqual(await findStored(), ["kept"]);
});

test("settings keep what another window and the core have changed, at every depth", async () => {
  const [one, two] = [openPage(), openPage()];
  const [ofOne, ofTwo] = [await one.store.getSettings(), await two.store.getSettings()];
  const { terminal, sftp } = ofOne;
  const changed = { ...ofOne, terminal: { ...terminal, fontSize: 15 }, sftp: { ...sftp, bookmarks: { a: ["/srv"] } } };
  await one.store.saveSettings(changed, ofOne);
  // This change goes straight to the store, as the core makes it, so neither page has these two
  // values in its copy.
  await data.stores.settingsStore.change(({ sftp, window }) => {
    sftp.transferRateLimit = 1000;
    window.width = 1500;
  });

  // The window that comes to the front has asked for the new settings, and saves before it has them.
  const asked = two.store.getSettings();
  // The edits go into a clone because `ofTwo` is sent as `before`. Edited in place, both would be
  // equal and no change would be found.
  const edited = structuredClone(ofTwo);
  edited.terminal.cursorBlink = false;
  edited.sftp.bookmarks = { b: ["/var"] };
  await two.store.saveSettings(edited, ofTwo);
  await asked;
  await one.store.saveSettings({ ...changed, theme: "dark" }, changed);

  const stored = await one.store.getSettings();
  // `stored.sftp` is compared with itself under two replaced fields, so only the bookmarks and the
  // rate limit are really checked. The bookmarks of both windows, a and b, have to be there: they
  // are merged by key, not replaced as a whole.
  assert.deepEqual(
    [stored.theme, stored.terminal.fontSize, stored.terminal.cursorBlink, stored.sftp, stored.window.width],
    ["dark", 15, false, { ...stored.sftp, bookmarks: { a: ["/srv"], b: ["/var"] }, transferRateLimit: 1000 }, 1500],
  );
});

type Page = ReturnType<typeof openPage>["store"];
type Item = { id: string; name: string };
const command = { command: "ls", parameters: [], createdAt: 1 };
// Each row gives a name, the fields an entry needs besides id and name, and how to read and save
// the list. The groups are saved together with the commands, so that row sends an empty command
// list on both sides and wraps `before` only when there is one.
for (const [name, template, read, save] of [
  [
    "folders",
    { parentId: null, expanded: true },
    (page) => page.getFolders(),
    (page, list, before) => page.saveFolders(list, before),
  ],
  [
    "quick commands",
    command,
    (page) => page.getQuickCommands(),
    (page, list, before) => page.saveQuickCommands(list, before),
  ],
  [
    "quick command groups",
    { expanded: true },
    (page) => page.getQuickCommandGroups(),
    async (page, list, before) => page.saveQuickCommandAll([], list, before && { commands: [], groups: before }),
  ],
  [
    "colour schemes",
    defaultSchemes[0],
    (page) => page.getColorSchemes(),
    (page, list, before) => page.saveColorSchemes(list, before),
  ],
] as [string, object, (page: Page) => Promise<Item[]>, (page: Page, list: never, before?: never) => Promise<void>][]) {
  test(`${name}: two windows change one list, and an invalid entry stores nothing of it`, async () => {
    // The id and name come after the template, so they replace those a template brings along.
    const item = (id: string) => ({ ...template, id, name: id });
    const [one, two] = [openPage().store, openPage().store];
    await save(one, [item("kept"), item("changed"), item("removed")] as never);
    const [ofOne, ofTwo] = [await read(one), await read(two)];
    await save(one, [...ofOne.filter(({ id }) => id !== "removed"), item("added")] as never, ofOne as never);
    const renamed = ofTwo.map((it) => (it.id === "changed" ? { ...it, name: "new" } : it));
    // Page two still lists "removed" and lacks "added". Since it changed neither, only its new
    // name for "changed" is taken over.
    await save(two, renamed as never, ofTwo as never);
    const names = async () => (await read(one)).map((it) => it.name);
    assert.deepEqual(await names(), ["kept", "new", "added"]);

    // "more" is valid by itself, but the empty name next to it makes the whole save fail, so the
    // names below are the same as before.
    await assert.rejects(
      save(one, [item("more"), { ...item("bad"), name: "" }] as never),
      /Error invoking remote method/,
    );
    assert.deepEqual(await names(), ["kept", "new", "added"]);
  });
}

test("a secret is nowhere in the clear: not in a file, not in what a page gets back", async () => {
  const { store, system, keystore, vault } = openPage();
  await vault.setupAuto();
  const settings = await store.getSettings();
  settings.proxy.password = "proxy-secret";
  await store.saveSettings(settings);
  await store.saveConnection(connection("sealed", { password: await system.encryptPassword("login-secret") }));
  await store.saveConnection(connection("typed", { password: "typed-secret" }));
  await store.saveConnections([...(await store.getConnections()), connection("more", { privateKey: "key-secret" })]);
  // Read before the connections are listed again, because listing can seal secrets too. This text
  // shows that saving alone has sealed the private key of "more".
  const written = data.readText("connections.json");
  const key = await keystore.generate("key", "ed25519", 256, "phrase-secret");
  assert.match(key.privateKey, /^portable:v1:/);

  const received = await store.getSettings();
  const connections = await store.getConnections();
  for (const text of [
    written,
    JSON.stringify([received, connections, await keystore.listForBackup()]),
    ...["settings.json", "connections.json", "keystore.json", "credential-vault.json"].map(data.readText),
  ]) {
    // Every planted secret ends in "-secret", so one pattern finds them all; the other half finds
    // the header of a private key in PEM form.
    assert.doesNotMatch(text, /-secret|PRIVATE KEY/);
  }
  // The page gives the sealed password back with its next change, and the core can still use it.
  await store.saveSettings({ ...received, theme: "light" });
  const { proxy } = await data.stores.settingsStore.get();
  // The password came back from the page already sealed. Had the save sealed it a second time, one
  // decryption would give the sealed text instead of the password.
  assert.equal(data.stores.decryptPassword(proxy.password ?? ""), "proxy-secret");
});

test("every window hears of each change that another one has stored", async () => {
  const [one, two] = [openPage(), openPage()];
  const changes: string[] = [];
  two.store.onChanged((name) => changes.push(name));
  await one.store.saveQuickCommands([]);
  await one.store.saveSettings(await one.store.getSettings());
  await one.store.saveConnection(connection("new"));
  // The result is not needed. The exact list below also shows that by then no reading has added a
  // name to the three changes.
  await two.store.getConnections();
  assert.deepEqual(changes, ["quickcmds", "settings", "connections"]);
});

test("every window sees a change of the command history before the request is answered", async () => {
  const [one, two] = [openPage(), openPage()];
  const seen: string[] = [];
  for (const [name, { store }] of Object.entries({ one, two })) {
    store.onCommandHistoryChanged((items) => seen.push(`${name}: ${items.map(({ cmd }) => cmd).join(", ")}`));
  }
  const entry = (cmd: string, time: number, sessionId = "s") => ({ cmd, sessionId, sessionName: "", time });
  await one.store.appendCommandHistory([entry("ls", 3), entry("pwd", 1), entry("mysql -P3306", 2), entry("ls", 4)]);
  // Of four entries two remain: the two "ls" of one session become the later one, at time 4, and
  // the mysql line is left out. They are sorted by time, so "pwd" at 1 comes first.
  assert.deepEqual(seen, ["one: pwd, ls", "two: pwd, ls"]);
  await two.store.appendCommandHistory([entry("ls", 5, "other session")]);
  await two.store.removeCommandHistory("ls");
  // The removal goes by the command alone, so the "ls" of both sessions is gone.
  assert.deepEqual(seen.slice(-2), ["one: pwd", "two: pwd"]);
  await assert.rejects(one.store.removeCommandHistory(5 as never), /Invalid command history key/);

  const many = Array.from({ length: 999 }, (_, index) => entry(`echo ${index}`, index + 10));
  await one.store.appendCommandHistory(many);
  await one.store.appendCommandHistory([entry("late", 5000), entry("early", 0)]);
  const stored = await two.store.getCommandHistory();
  // "pwd" and 999 echoes, at times 10 to 1008, make 1000. "late" and "early" make 1002, and the
  // oldest two go: "early" at 0 and "pwd" at 1.
  assert.deepEqual([stored.length, stored[0]?.cmd, stored.at(-1)?.cmd], [1000, "echo 0", "late"]);
});

test("another program opens a stored password with nothing but the files and the recovery password", async () => {
  const { store, system, vault } = openPage();
  await vault.setupAuto();
  await vault.changePassword("", "correct horse");
  await store.saveConnection(connection("portable", { password: await system.encryptPassword("密码 login") }));
  const program = path.resolve(import.meta.dirname, "../../tests/support/open-stored-password.ts");
  // A process of its own has nothing of the vault that is open here in memory. It gets only the
  // directory, the connection's id and the password, and a failing exit code throws.
  const opened = execFileSync(process.execPath, [program, data.directory, "portable", "correct horse"]);
  assert.equal(opened.toString(), "密码 login");
});

test("a field that nobody knows is stored, unless it is nested absurdly deep", async () => {
  const { store } = data.openBridgedPage().zyravik;
  const nested = (depth: number) => JSON.parse(`${"[".repeat(depth)}${"]".repeat(depth)}`);
  await store.saveConnection(connection("nested", { extra: nested(5) }));
  await assert.rejects(store.saveConnection(connection("nested", { extra: nested(3000) })), /nested too deeply/);
  const saved = (await store.getConnections()).find(({ id }) => id === "nested");
  // Only `extra` is really compared, the rest being spread from `saved` itself. It still has depth
  // 5, so the refused save of the same id changed nothing; a missing connection would fail here
  // too.
  assert.deepEqual(saved, { ...saved, extra: nested(5) });
});
