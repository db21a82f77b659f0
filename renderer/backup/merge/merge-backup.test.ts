/*
 * Checks the merge rules with small fixtures, mostly through the whole path from JSON text over
 * the parser to mergeBackup. Some tests call mergeConnections or mergeUiPreferences directly, to
 * control the id map and the handling of secrets or to merge a result a second time. The recurring
 * rules are that local records win, that new records get fresh ids which references must follow,
 * and that a repeated import adds nothing.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ConnectionFolder } from "../../../bridge/records/connections.ts";
import { DEFAULT_SETTINGS } from "../../../bridge/records/default-settings.ts";
import "../../../tests/support/page-globals.ts";
import { backupSource, connection, scheme, sshKey } from "../../../tests/support/records.ts";
import { type ConnectionTreeState, collectNodesInDisplayOrder } from "../../connections/tree/tree-order.ts";
import { parseConfigBackup } from "../backup-file.ts";
import { type BackupData, type ConfigBackupSource, createConfigBackupSelection } from "../sections.ts";
import { mergeBackup, selectedChangeCount } from "./merge-backup.ts";
import { mergeConnections } from "./merge-library.ts";
import { selectKeysToWrite } from "./merge-lists.ts";
import { mergeUiPreferences } from "./merge-settings.ts";

/**
 * The round trip through JSON gives the parser what a real file would: members that are undefined
 * vanish. No credentials are set here unless the test passes them, so imported passwords are
 * dropped by default.
 */
const merge = (local: Partial<ConfigBackupSource>, imported: Partial<BackupData>) =>
  mergeBackup(backupSource(local), parseConfigBackup(JSON.stringify({ version: 4, ...imported })));

/**
 * The name defaults to the id, so the expected paths can be read directly from the ids.
 */
const folder = (id: string, parentId: string | null = null, name = id): ConnectionFolder => ({
  id,
  name,
  parentId,
  expanded: true,
});

// The local A has the id "local", so B, which names the imported A as its parent, must be
// redirected to it. "lost" has an unknown parent, "self" is its own parent, and x and y are
// parents of each other with "tail" hanging below.
test("folders join those of the same name and parent, and no cycle of parents survives", () => {
  const { folders, stats } = merge(
    { folders: [folder("local", null, "A")] },
    {
      folders: [
        folder("B", "A"),
        folder("A"),
        folder("lost", "gone"),
        folder("self", "self"),
        folder("tail", "x"),
        folder("x", "y"),
        folder("y", "x"),
      ],
    },
  );
  // Follows the parents up to the root. A cycle left in the result would make this recurse without
  // end, so the test would fail.
  const pathOf = ({ name, parentId }: ConnectionFolder): string => {
    const parent = folders.find(({ id }) => id === parentId);
    return parent ? `${pathOf(parent)}/${name}` : name;
  };
  // x loses its parent, which breaks the cycle, while y and tail stay below it. Parents come
  // before their children, although the file lists B before A and tail before x.
  assert.deepEqual(folders.map(pathOf), ["A", "A/B", "lost", "self", "x", "x/y", "x/tail"]);
  // Each new folder gets its position in the file plus the first free place under its parent. At
  // the top level that place is 1, so "lost" at position 2 gets 3. Inside a folder it is 0 here,
  // so tail at position 4 keeps 4.
  assert.deepEqual(
    folders.map(({ sortOrder }) => sortOrder),
    [undefined, 0, 3, 4, 6, 6, 4],
  );
  // Only A finds a local counterpart and is skipped; the other six of the seven are new.
  assert.deepEqual(stats.folders, { added: 6, skipped: 1 });
});

test("a restore on a new computer keeps folders and connections in the order that they had", () => {
  const imported = {
    folders: [{ ...folder("last"), sortOrder: 3 }, { ...folder("first"), sortOrder: 0 }, folder("inner", "last")],
    connections: [
      connection({ host: "third", sortOrder: 2 }),
      connection({ host: "second", sortOrder: 1 }),
      connection({ host: "unplaced" }),
      connection({ host: "b", folderId: "last", sortOrder: 1 }),
      connection({ host: "a", folderId: "last", sortOrder: 0 }),
    ],
  };
  // Ids change in the merge, so the display order is compared by names and hosts.
  const shown = (library: ConnectionTreeState) =>
    collectNodesInDisplayOrder(library).map((node) => (node.kind === "folder" ? node.value.name : node.value.host));
  // Folders and connections share one sequence: "last" with place 3 follows "third" with place 2.
  // A record without a place comes after those that have one.
  const order = ["first", "second", "third", "last", "a", "b", "inner", "unplaced"];
  assert.deepEqual(shown(imported), order);
  assert.deepEqual(shown(merge({}, imported)), order);
  // The local place 7 is higher than the imported 0 to 3. Imported records that kept their numbers
  // would move in front of it.
  const local = { folders: [folder("mine")], connections: [connection({ host: "own", sortOrder: 7 })] };
  assert.deepEqual(shown(merge(local, imported)), ["mine", "own", ...order]);
});

test("local connections stay; a match only gives one a folder, and new ones follow with new ids", () => {
  // The twins share one login, and differ in that the second points to a folder that does not
  // exist.
  const twins = [connection({ id: "one", password: "mine" }), connection({ id: "two", folderId: "gone" })];
  const placed = connection({ id: "three", host: "db", folderId: "local", sortOrder: 5 });
  // The first imported connection loses its undefined port and type in the JSON, and must match
  // the twins all the same. The third reuses the id "one" for another host, so ids alone must not
  // decide a match.
  const { connections, stats } = merge(
    { folders: [folder("local", null, "A")], connections: [...twins, placed] },
    {
      folders: [folder("A"), folder("B")],
      connections: [
        connection({ name: "theirs", port: undefined, type: undefined, folderId: "A" }),
        connection({ host: "db", folderId: "B" }),
        connection({ id: "one", host: "new", folderId: "A", password: "foreign" }),
        connection({ host: "top", folderId: "missing" }),
      ],
    },
  );
  // The second twin moves into the local A. The connection to db keeps its folder, although the
  // backup has it in B.
  assert.deepEqual(connections.slice(0, 3), [twins[0], { ...twins[1], folderId: "local" }, placed]);
  // The new records have no place of their own and land far behind place 5, which is taken in the
  // same folder. Their passwords are empty because this backup has no credentials. A folder that
  // is missing in the file leads to the top level.
  assert.deepEqual(
    connections.slice(3).map(({ host, folderId, sortOrder, password }) => [host, folderId, sortOrder, password]),
    [
      ["new", "local", 1_000_008, ""],
      ["top", undefined, 2_000_005, ""],
    ],
  );
  // Three local and two new connections need five different ids, so the imported "one" must have
  // got another.
  assert.equal(new Set(connections.map(({ id }) => id)).size, 5);
  // Skipped and updated overlap: the record that gave a twin its folder counts in both. Added and
  // skipped together make up the four imported records.
  assert.deepEqual(stats.connections, { added: 2, skipped: 2, updated: 1 });
});

test("a local connection gets the secrets that it lacks, each from the same login", () => {
  const hop = { host: "hop", port: 22, username: "u", authMethod: "password" } as const;
  const proxy = { type: "socks5", host: "proxy", port: 1080, username: "p" } as const;
  // The matching hop stands second here but first in the local connection. Pairing hops by
  // position would hand it the password "wrong".
  const whole = connection({
    password: "theirs",
    proxy: { ...proxy, password: "theirs" },
    proxyJump: [
      { ...hop, host: "other", password: "wrong" },
      { ...hop, password: "theirs" },
    ],
  });
  const key = { authMethod: "publickey", privateKey: "theirs", passphrase: "theirs" } as const;
  // The first lacks all secrets, the second has its own password, the third its own private key,
  // and the last uses another login method than the imported record.
  const local = [
    connection({ proxy, proxyJump: [hop] }),
    connection({ host: "own", password: "mine" }),
    connection({ host: "key", authMethod: "publickey", privateKey: "mine" }),
    connection({ host: "changed", authMethod: "password" }),
  ];
  const imported = [
    whole,
    ...["own", "key", "changed"].map((host) => connection({ host, ...key, password: "theirs" })),
  ];
  // The arguments after the lists are the map of folder ids, whether secrets are kept, the known
  // folder ids and the first free place.
  const merged = mergeConnections(local, imported, new Map(), true, new Set(), () => 0);
  const [completed, ...others] = merged.result;
  // Only secrets are filled in: the extra hop of the backup does not join the local chain.
  assert.deepEqual(completed, { ...whole, proxyJump: [{ ...hop, password: "theirs" }] });
  // The third takes the password but not the passphrase, which belongs to the imported private key
  // and would not fit its own.
  assert.deepEqual(others, [local[1], { ...local[2], password: "theirs" }, local[3]]);
  assert.deepEqual(merged.stats, { added: 0, skipped: 4, updated: 2 });
  // Without secrets to keep there is nothing to complete, and a second merge finds nothing lacking
  // any more.
  assert.equal(mergeConnections(local, imported, new Map(), false, new Set(), () => 0).stats.updated, 0);
  assert.equal(mergeConnections(merged.result, imported, new Map(), true, new Set(), () => 0).stats.updated, 0);
});

test("settings name schemes and bookmarks by the ids that they have here, and the window stays", () => {
  const sftp = (bookmarks: Record<string, string[]>) => ({ ...DEFAULT_SETTINGS.sftp, bookmarks });
  const { settings, connections, colorSchemes } = merge(
    {
      connections: [connection({ id: "here" })],
      settings: { ...DEFAULT_SETTINGS, sftp: sftp({ here: ["/a", "/b"] }), keyboardShortcuts: { shortcutFind: "F3" } },
    },
    {
      connections: [connection({ id: "there" }), connection({ id: "new", host: "db" })],
      colorSchemes: [scheme("nord", { id: "custom-1", name: "Mine" })],
      settings: {
        colorSchemeId: "custom-1",
        sftp: sftp({ there: ["/b", "/c"], new: ["/srv"] }),
        keyboardShortcuts: { shortcutSettings: "F4" },
        window: { width: 300, height: 300, maximized: true },
      },
    },
  );
  // "there" has the same login as "here", so their bookmarks unite and "/b" appears once. "new" is
  // stored under the id that it got in the merge. Shortcuts combine key by key, and the small
  // imported window is ignored.
  assert.deepEqual(settings, {
    ...DEFAULT_SETTINGS,
    colorSchemeId: colorSchemes.at(-1)?.id,
    sftp: sftp({ here: ["/a", "/b", "/c"], [connections[1]?.id ?? ""]: ["/srv"] }),
    keyboardShortcuts: { shortcutFind: "F3", shortcutSettings: "F4" },
  });
});

test("a member named __proto__ reaches no object", () => {
  // JSON.parse creates an ordinary own member of this name, whereas an object literal would set
  // the prototype. Only the parsed form survives into the backup text.
  const settings = JSON.parse('{"__proto__":{"polluted":1},"ssh":{"__proto__":{"polluted":1}}}');
  assert.deepEqual(merge({}, { settings }).settings, DEFAULT_SETTINGS);
  assert.equal("polluted" in {}, false);
});

test("an edited built-in scheme replaces the local one, unless that was edited too", () => {
  const mine = scheme("dracula", { red: "#111" });
  const theirs = [scheme("nord", { red: "#222" }), scheme("dracula", { red: "#333" })];
  const { colorSchemes, stats } = merge({ colorSchemes: [mine, scheme("nord")] }, { colorSchemes: theirs });
  // The untouched local nord gives way to the edited one, which counts as added rather than
  // updated. The edited dracula stays.
  assert.deepEqual(colorSchemes, [mine, theirs[0]]);
  assert.deepEqual(stats.colorSchemes, { added: 1, skipped: 1 });
});

test("keys are added or repaired, and never replaced", () => {
  const local = [sshKey({ id: "whole", fingerprint: "f" }), sshKey({ id: "empty", privateKey: "" })];
  const imported = ["whole", "empty", "new"].map((id) => sshKey({ id, privateKey: "theirs" }));
  // "same" has a new id but a fingerprint that is already stored, and "useless" has no key
  // material to offer.
  imported.push(sshKey({ id: "same", fingerprint: "f" }), sshKey({ id: "useless", privateKey: "" }));
  const { sshKeys, stats } = merge({ sshKeys: local }, { sshKeys: imported });
  assert.deepEqual(
    selectKeysToWrite(sshKeys, local).map(({ id, privateKey }) => `${id} ${privateKey}`),
    ["empty theirs", "new theirs"],
  );
  // "empty" counts as skipped and as updated, so four skipped and one added make five imported
  // keys.
  assert.deepEqual(stats.sshKeys, { added: 1, skipped: 4, updated: 1 });
});

test("the history keeps its newest thousand, and commands follow their groups", () => {
  // The times run from 0 to count - 1. Both sessions therefore hold equal texts and times, and
  // only the session id tells the entries apart.
  const entries = (count: number, sessionId: string) =>
    Array.from({ length: count }, (_, time) => ({ cmd: `echo ${time}`, sessionId, sessionName: "", time }));
  const group = (id: string) => ({ id, name: "daily", expanded: true });
  const command = (text: string, groupId: string) => ({
    id: text,
    name: text,
    command: text,
    parameters: [],
    groupId,
    createdAt: 1,
  });
  const { commandHistory, quickCommands, stats } = merge(
    { commandHistory: entries(900, "here"), quickCommandGroups: [group("here")] },
    {
      commandHistory: entries(300, "there"),
      quickCommandGroups: [group("there")],
      quickCommands: [command("ls", "there"), command("df", "gone"), command("ls", "gone")],
    },
  );
  // 900 and 300 entries make 1200, so the 200 oldest go: times 0 to 99 of both sessions. Of the
  // imported 300, the 200 from time 100 onwards remain and count as added.
  assert.deepEqual([commandHistory.length, commandHistory[0]?.time, stats.commandHistory.added], [1000, 100, 200]);
  // Both groups are named "daily", so "there" becomes "here". A command of an unknown group loses
  // it, and the second "ls" is a duplicate.
  assert.deepEqual(
    quickCommands.map(({ groupId }) => groupId),
    ["here", undefined],
  );
});

test("a backup merged into the data that it was made from changes nothing", () => {
  const data = backupSource({
    connections: [connection({ folderId: "A" })],
    folders: [folder("A")],
    sshKeys: [sshKey()],
    uiPreferences: { sftpColumns: { name: 200 } },
  });
  // Skipped records do not count as changes, so finding all records again must give zero.
  assert.equal(selectedChangeCount(merge(data, data), createConfigBackupSelection()), 0);
});

test("a login that is saved under two names is restored twice, and only once", () => {
  const twins = [connection({ id: "a", name: "via Paris" }), connection({ id: "b", name: "via Oslo" })];
  // Nothing is stored yet, and the imported twins must not be taken for duplicates of each other.
  const restored = mergeConnections([], twins, new Map(), true, new Set(), () => 0);
  assert.deepEqual(
    restored.result.map(({ name }) => name),
    ["via Paris", "via Oslo"],
  );
  // Equal id maps show that each twin finds its own copy again, although both have the same login.
  const again = mergeConnections(restored.result, twins, new Map(), true, new Set(), () => 0);
  assert.deepEqual([again.result, again.idMap], [restored.result, restored.idMap]);
});

test("imported histories of transfers and ping targets join the local ones", () => {
  const local = { transferHistory: [{ id: "here" }], pingTargetHistory: ["here"] };
  const imported = { transferHistory: [{ id: "there" }, { id: "here" }], pingTargetHistory: ["there", "here"] };
  const { result } = mergeUiPreferences(local, imported);
  // The orders differ on purpose of the lists: new transfers go in front of the local ones, new
  // ping targets behind them.
  assert.deepEqual(result, {
    transferHistory: [{ id: "there" }, { id: "here" }],
    pingTargetHistory: ["here", "there"],
  });
  assert.equal(mergeUiPreferences(result, imported).stats.added, 0);
  // A value that is not a list is ignored instead of damaging the local history.
  assert.deepEqual(mergeUiPreferences(local, { transferHistory: "damaged", pingTargetHistory: [] }).result, local);
});
