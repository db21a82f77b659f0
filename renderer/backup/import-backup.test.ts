/*
 * Runs imports against the stores of the support modules and looks at the result through a second
 * page. The tests share these stores and run in order: later ones find the records of earlier
 * ones, and the first two have to leave nothing behind for the third to see its exact list of
 * hosts. What the user is told is read back from the last notice or from the pending one.
 */
import assert from "node:assert/strict";
import { mock, test } from "node:test";
import { core } from "../../tests/support/page-globals.ts";
import { lastNotice, otherPage, storedData } from "../../tests/support/page-with-stores.ts";
import { backupSource, connection, sshKey } from "../../tests/support/records.ts";
import type { Confirm } from "../kit/question/confirm.ts";
import { backupCredentialsOf, createConfigBackup } from "./backup-file.ts";
import { type ConfigBackupSource, createConfigBackupSelection } from "./sections.ts";

/**
 * Static imports are evaluated first, so the support modules have already run when these modules
 * are loaded.
 */
const { onLeaving } = await import("../state/before-leaving.ts");
const { takePendingNotice } = await import("../state/pending-notice.ts");
const { runExport } = await import("./export-backup.ts");
const { switchLanguage } = await import("../texts/index.ts");
const { runImport, skipCredentials, translateCredentials } = await import("./import-backup.ts");

const PASSWORD = "correct horse";
const everything = createConfigBackupSelection();
const bundle = await otherPage.vault.exportBundle(PASSWORD);
/**
 * Settings are left out of the selection, so a test that needs them adds them itself.
 */
const backupOf = (data: Partial<ConfigBackupSource>) =>
  createConfigBackup(
    backupSource({ colorSchemes: [], ...data }),
    { ...everything, settings: false },
    "1",
    "now",
    backupCredentialsOf(bundle),
  );
/**
 * A question fails the test, since none of these imports should need one.
 */
const confirm = (() => assert.fail("There is nothing to ask")) as Confirm;
const reload = mock.fn();
Object.assign(location, { reload });
Object.defineProperty(globalThis, "localStorage", { value: sessionStorage });
const storedHosts = async () => (await otherPage.store.getConnections()).map(({ host }) => host);

test("a record that the core refuses stops the import before its first write", async () => {
  // The connection comes with a key that is refused. That no host is stored shows that the key is
  // checked before the connection is written.
  const backup = backupOf({ connections: [connection()], sshKeys: [sshKey({ bits: 1 })] });
  assert.equal(
    await runImport({ backup, selection: everything, hasSecrets: true, lostSecrets: 0 }, confirm),
    "stopped",
  );
  assert.match(lastNotice(), /^导入失败.*SSH ?密钥: /);
  assert.deepEqual(await storedHosts(), []);
  assert.equal(reload.mock.callCount(), 0);
});

test("what is wrong with a damaged record is said in the user's language alone", async (t) => {
  // Later tests match Chinese texts, so the language is set back even if this test fails.
  t.after(() => switchLanguage("zh-CN"));
  const notices: string[] = [];
  for (const language of ["zh-CN", "en-US"] as const) {
    await switchLanguage(language);
    // Two languages and two kinds of damage give four notices. With both port and host wrong, just
    // the host is reported.
    for (const damage of [{ port: 0 }, { port: 0, host: "" }]) {
      const backup = backupOf({ connections: [connection(damage)] });
      await runImport(skipCredentials(backup, everything), confirm);
      notices.push(lastNotice());
    }
  }
  assert.deepEqual(notices, [
    "导入失败：连接: 数据无效: connections.0.port",
    "导入失败：连接: 主机不能为空",
    "Import failed: Connections: This value is not valid: connections.0.port",
    "Import failed: Connections: The host must not be empty",
  ]);
});

test("what another window stores up to the last moment outlives an import", async (t) => {
  // No such folder exists here, and the import is expected to clear the reference.
  await otherPage.store.saveConnection(connection({ id: "early", host: "early", folderId: "gone", sortOrder: 3 }));
  // Saves a connection while the import is leaving the page. It must be kept, and stands before
  // the imported one in the list.
  t.after(onLeaving(() => otherPage.store.saveConnection(connection({ id: "late", host: "late" }))));
  const request = skipCredentials(backupOf({ connections: [connection({ host: "imported" })] }), everything);
  assert.equal(await runImport(request, confirm), "imported");
  assert.deepEqual(await storedHosts(), ["early", "late", "imported"]);
  assert.equal(storedData.readJson("connections.json").connections.early.folderId, undefined);
  assert.equal(takePendingNotice()?.type, "warning");
  // The same backup a second time finds nothing left to store.
  assert.equal(await runImport(request, confirm), "unchanged");
});

test("a secret that cannot be opened here is not stored, and what was skipped can be imported later", async () => {
  const sealed = await otherPage.system.encryptPassword("secret");
  const skipped = backupOf({
    connections: [connection({ host: "skipped", password: sealed })],
    sshKeys: [sshKey({ privateKey: sealed })],
  });
  await runImport(skipCredentials(skipped, everything), confirm);
  assert.match(takePendingNotice()?.message ?? "", /1.*2/);
  // Without its private key, the SSH key is not stored at all.
  assert.deepEqual(await otherPage.keystore.list(), []);

  // One secret that cannot be opened beside one that can: the first is dropped and the second
  // kept.
  const damaged = connection({ host: "damaged", password: "portable:v1:AAAA.AAAA.AAAA", passphrase: sealed });
  const backup = { ...skipped, connections: [...(skipped.connections ?? []), damaged] };
  await assert.rejects(translateCredentials(backup, everything, "wrong horse"), /凭据密码错误/);
  await runImport(await translateCredentials(backup, everything, PASSWORD), confirm);
  // An absent secret gives an empty string instead of a call to decrypt.
  const open = (secret = "") => secret && storedData.stores.getCredentialVault().decrypt(secret);
  // Earlier tests left connections in front, so only the last two are looked at.
  const connections = (await otherPage.store.getConnections()).slice(-2);
  assert.deepEqual(
    connections.map(({ password, passphrase }) => [open(password), open(passphrase)]),
    [
      ["secret", ""],
      ["", "secret"],
    ],
  );
  assert.equal(open((await otherPage.keystore.listForBackup())[0]?.privateKey), "secret");
  assert.equal(takePendingNotice()?.type, "warning");
});

test("settings imported without the connections bring their bookmarks to the same logins here", async () => {
  core.handlers["sftp:set-rate-limit"] = () => {};
  // The same login as in the backup, under another id. Bookmarks are keyed by connection id, so
  // "there" has to become "here".
  await otherPage.store.saveConnection(connection({ id: "here", host: "shop" }));
  const sftp = { ...(await otherPage.store.getSettings()).sftp, bookmarks: { there: ["/srv"] } };
  const backup = { ...backupOf({ connections: [connection({ id: "there", host: "shop" })] }), settings: { sftp } };
  await runImport(skipCredentials(backup, { ...everything, connections: false }), confirm);
  assert.deepEqual((await otherPage.store.getSettings()).sftp.bookmarks, { here: ["/srv"] });
});

test("a backup with more bytes than can be read again is not written", async () => {
  // Six million characters of three bytes each make 18,000,000 bytes, which is above 16 MB, though
  // the number of characters alone would pass.
  await runExport(backupSource({ uiPreferences: { transferHistory: "文".repeat(6_000_000) } }), everything, bundle);
  assert.match(lastNotice(), /16 MB/);
});
