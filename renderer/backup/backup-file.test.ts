/*
 * Checks that a backup survives being written and read again, and that secrets stay out of it
 * unless credentials go with it. Sources are built from the support records, run through the
 * functions under test and compared as plain objects. The word "secret" is planted in the records,
 * so one search of the written text shows a leak. The last test covers the choice of sections and
 * needs no file.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { defaultSchemes } from "../../bridge/records/color-schemes.ts";
import { DEFAULT_SETTINGS } from "../../bridge/records/default-settings.ts";
import { backupSource, connection, scheme, sshKey } from "../../tests/support/records.ts";
import {
  backupCredentialsOf,
  createConfigBackup,
  parseConfigBackup,
  stripDefaultConfiguration,
} from "./backup-file.ts";
import { applyBackupSecrets, collectBackupSecrets } from "./secret-slots.ts";
import { createConfigBackupSelection, createImportSelection, updateSelection } from "./sections.ts";

const credentials = backupCredentialsOf({ kdf: { salt: "c2FsdA==", N: 32_768, r: 8, p: 1 }, wrappedDataKey: "a.b.c" });
const jump = { host: "gate", port: 22, username: "root", authMethod: "password" } as const;
/**
 * Four filled secrets and one empty private key, so that the tests can tell filled places from
 * empty ones. The first jump has no secret.
 */
const withSecrets = connection({
  password: "secret-1",
  privateKey: "",
  proxy: { type: "socks5", host: "proxy", port: 1080, password: "secret-2" },
  proxyJump: [jump, { ...jump, password: "secret-3", privateKey: "secret-4" }],
});

test("a backup holds its members in order, and only what differs from a new installation", () => {
  const edited = scheme("nord", { red: "#f00" });
  const source = stripDefaultConfiguration(
    backupSource({
      colorSchemes: defaultSchemes.map((one) => (one.id === "nord" ? edited : one)),
      settings: {
        ...DEFAULT_SETTINGS,
        theme: "dark",
        proxy: { ...DEFAULT_SETTINGS.proxy, password: "secret" },
        window: { width: 900, height: 700, maximized: true },
        lastSeenVersion: "1.0.0",
      },
    }),
  );
  const backup = createConfigBackup(source, createConfigBackupSelection(), "1.0.0", "now", credentials);
  assert.equal(
    Object.keys(backup).join(" "),
    "format version exportedAt appVersion credentialScope connections folders settings colorSchemes quickCommands " +
      "quickCommandGroups commandHistory uiPreferences sshKeys credentials",
  );
  // The proxy differs from the default only by its password. It is compared before the password is
  // removed, so it stays, and what is written equals the default.
  assert.deepEqual(backup.settings, { theme: "dark", proxy: DEFAULT_SETTINGS.proxy });
  assert.deepEqual(backup.colorSchemes, [edited]);
  assert.deepEqual(parseConfigBackup(JSON.stringify(backup)), backup);
  assert.deepEqual(parseConfigBackup(`\uFEFF${JSON.stringify(backup)}`), backup, "as some editors save it");
});

test("secrets travel only together with the credentials", () => {
  const source = backupSource({
    connections: [withSecrets],
    sshKeys: [sshKey({ privateKey: "secret", passphrase: "secret" })],
  });
  assert.doesNotMatch(JSON.stringify(createConfigBackup(source, createConfigBackupSelection(), "1")), /secret/);
  const onlySettings = { ...createConfigBackupSelection(false), settings: true };
  // The first four members describe the file and are skipped. Settings are no section with
  // secrets, so the credentials passed in are left out, and settings without content are not
  // written.
  assert.deepEqual(
    Object.entries(createConfigBackup(stripDefaultConfiguration(source), onlySettings, "1", "now", credentials)).slice(
      4,
    ),
    [["credentialScope", "excluded"]],
  );
});

test("every secret is found, and put back into its own place", () => {
  const keys = [sshKey({ privateKey: "secret-5" })];
  const { slots, values } = collectBackupSecrets([withSecrets], keys);
  assert.deepEqual(values, ["secret-1", "secret-2", "secret-3", "secret-4", "secret-5"]);
  // An undefined value leaves the old secret in its place, so the second stays "secret-2" while
  // its neighbours change.
  const applied = applyBackupSecrets([withSecrets], keys, slots, ["a", undefined, "c", "d", "e"]);
  assert.deepEqual(collectBackupSecrets(applied.connections, applied.sshKeys), {
    slots,
    values: ["a", "secret-2", "c", "d", "e"],
  });
  // The records passed in are not changed; the new values are in copies.
  assert.equal(withSecrets.proxyJump?.[1]?.password, "secret-3");
});

test("a file that this version cannot read is refused with its reason", () => {
  // The version is checked before the format, so 5 with another format is reported as newer. A
  // null format is not a missing one and does not match.
  for (const [file, message] of [
    [[], "invalid-backup"],
    [{ version: 1 }, "invalid-backup"],
    [{ version: "4" }, "invalid-backup"],
    [{ version: 5, format: "other" }, "newer-version"],
    [{ version: 4, format: null }, "format-mismatch"],
    [{ version: 4, folders: {} }, "invalid-backup"],
    [{ version: 4, settings: [] }, "invalid-backup"],
    [{ version: 4, credentials: { ...credentials, kdf: null } }, "invalid-backup"],
  ]) {
    assert.throws(() => parseConfigBackup(JSON.stringify(file)), { message }, JSON.stringify(file));
  }
  assert.throws(() => parseConfigBackup("{ port = 80 }"), { message: "invalid-backup" });
  // Version 2 may lack the format, which is then filled in. The proxy password is dropped on
  // reading too.
  const old = parseConfigBackup('{"version":2,"settings":{"proxy":{"host":"h","password":"secret"}}}');
  assert.deepEqual(old, { format: "zyravik-backup", version: 2, settings: { proxy: { host: "h" } } });
});

test("a section is chosen together with the one that its records name", () => {
  const chosen = (selection: object) =>
    Object.entries(selection).flatMap(([section, isChosen]) => (isChosen ? section : []));
  // Only sections with content start chosen: the empty settings and keys do not, but the folders
  // come along with the connections.
  const selection = createImportSelection({ connections: [connection()], settings: {}, sshKeys: [] });
  assert.deepEqual(chosen(selection), ["connections", "folders"]);
  assert.deepEqual(chosen(updateSelection(selection, "connections", false)), ["folders"]);
  // Taking away the folders takes the connections with them, but not the other way round.
  assert.deepEqual(chosen(updateSelection(selection, "folders", false)), []);
});
