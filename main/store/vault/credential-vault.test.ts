/*
 * Exercises the vault end to end against real JSON files in temporary directories, with a fake
 * secure storage in place of the system's. A "computer" is a directory plus a secure storage, and
 * starting a core on it again plays a restart, because nothing but the file and that storage
 * carries over. Copying the directory without the storage gives another computer, where the device
 * records of the first do not open and the recovery password is needed. The tests share no state,
 * but within a test the order of the steps matters, since each builds on the file the earlier ones
 * left.
 */
import assert from "node:assert/strict";
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { mock, type TestContext, test } from "node:test";
import { fakeSecureStorage } from "../../../tests/support/secure-storage.ts";
import { allFilesWritten } from "../../utils/json-file.ts";
import { JsonStore } from "../../utils/json-store.ts";
import { CredentialVault } from "./credential-vault.ts";

/** A computer with a user of its own and a data directory, into which that of another may be copied. */
function startComputer(t: TestContext, copyOf?: { directory: string }) {
  const directory = mkdtempSync(path.join(tmpdir(), "zyravik-vault-"));
  // The vault's constructor may start a write that nobody awaits, so pending writes have to end
  // before the directory goes.
  t.after(async () => {
    await allFilesWritten();
    rmSync(directory, { recursive: true });
  });
  if (copyOf) cpSync(copyOf.directory, directory, { recursive: true });
  // The secure storage is new even for a copied directory. That is what keeps the copied vault
  // locked.
  const secureStorage = fakeSecureStorage();
  const file = path.join(directory, "credential-vault.json");
  return {
    directory,
    secureStorage,
    startCore: () => new CredentialVault(new JsonStore(() => file), secureStorage),
    readMetadata: () => JSON.parse(readFileSync(file, "utf8")).metadata,
    writeMetadata: (metadata: object) => writeFileSync(file, JSON.stringify({ metadata })),
  };
}

const PASSWORD = "correct horse";

test("a vault opens by itself at home, and with the recovery password on another computer", async (t) => {
  const home = startComputer(t);
  const first = home.startCore();
  assert.deepEqual(await first.status(), {
    configured: false,
    unlocked: false,
    keyRing: "open",
    autoUnlockAvailable: false,
    portableRecoveryAvailable: false,
    deviceCount: 0,
    currentDeviceId: undefined,
  });
  assert.throws(() => first.encrypt("x"), /凭据库尚未解锁/);
  await first.setupAuto();
  const secret = first.encrypt("密码 secret");
  // Without a recovery password there is nothing to check the current one against, so
  // `changePassword` ignores its first argument here. It wraps the same data key, which is why the
  // secret sealed before still opens.
  await first.changePassword("", PASSWORD);
  assert.equal(home.startCore().decrypt(secret), "密码 secret");

  const away = startComputer(t, home);
  const vault = away.startCore();
  assert.deepEqual([vault.isUnlocked, (await vault.status()).portableRecoveryAvailable], [false, true]);
  await vault.setupAuto();
  assert.equal(vault.isUnlocked, false, "a vault that exists is never replaced by a new one");
  await assert.rejects(vault.resetAuto(), /当前凭据库不允许无恢复重置/);
  // This one fails the length check before any key is derived. The next is long enough, so it goes
  // through scrypt and fails on the authentication tag.
  await assert.rejects(vault.unlock("short"), /凭据密码至少需要 8 个字符/);
  await assert.rejects(vault.unlock("wrong horse"), /凭据密码错误或凭据库已损坏/);
  await vault.unlock(PASSWORD);
  assert.equal(vault.decrypt(secret), "密码 secret");

  const restarted = away.startCore();
  assert.equal(restarted.decrypt(secret), "密码 secret", "this computer is trusted from now on");
  // The list is sorted by last use. The record that `unlock` added here is younger than the one
  // copied from home, so it comes first.
  const [current, other] = restarted.listDevices();
  assert.ok(current && other);
  assert.deepEqual([current.current, other.current], [true, false]);
  await assert.rejects(restarted.revokeDevice(current.id), /不能撤销当前正在使用的设备/);
  await restarted.revokeDevice(other.id);
  assert.equal((await restarted.status()).deviceCount, 1);
  // The three texts fail at successive stages: the prefix, the count of parts (two where three are
  // needed) and the tag. The sealed text has 13 bytes in UTF-8, so its last Base64 group holds one
  // byte; "AAA=" holds two, and the 14 bytes that result cannot match the tag.
  for (const [text, failure] of [
    ["plain", /不是便携凭据格式/],
    ["portable:v1:a.b", /凭据库数据格式无效/],
    [`${secret.slice(0, -4)}AAA=`, /已保存的凭据无法解密，请重新输入/],
  ] as const) {
    assert.throws(() => restarted.decrypt(text), failure);
  }
});

test("who has forgotten the password sets a new one where the vault opens by itself, and only there", async (t) => {
  const forgotten = "forgotten horse";
  const home = startComputer(t);
  const vault = home.startCore();
  await vault.setup(forgotten);
  const secret = vault.encrypt("secret");
  const earlierBackup = await vault.exportBundle(forgotten);
  const away = startComputer(t, home);
  await assert.rejects(away.startCore().replacePassword(PASSWORD), /凭据库尚未解锁/);
  // Without the key ring this core is unlocked by the password alone. Being unlocked is not enough
  // for `replacePassword`, which wants a device record that opens to the same data key.
  home.secureStorage.isAvailable = false;
  const openedByPassword = home.startCore();
  await openedByPassword.unlock(forgotten);
  await assert.rejects(openedByPassword.replacePassword(PASSWORD), /需要输入当前的凭据密码/);
  home.secureStorage.isAvailable = true;

  await vault.replacePassword(PASSWORD);
  assert.equal(home.startCore().decrypt(secret), "secret");
  await assert.rejects(vault.exportBundle(forgotten), /凭据密码错误/);
  const laterBackup = await vault.exportBundle(PASSWORD);
  const target = startComputer(t).startCore();
  await target.setupAuto();
  // Both backups hold the same data key, each under the password of its time, so the one secret
  // can be translated with either.
  for (const [password, backup] of [
    [forgotten, earlierBackup],
    [PASSWORD, laterBackup],
  ] as const) {
    const { secrets } = await target.translateSecrets(password, backup, [secret]);
    assert.equal(target.decrypt(secrets[0] ?? ""), "secret");
  }

  // As the locked computer advises.
  cpSync(path.join(home.directory, "credential-vault.json"), path.join(away.directory, "credential-vault.json"));
  const copied = away.startCore();
  await copied.unlock(PASSWORD);
  assert.equal(copied.decrypt(secret), "secret");
});

test("operations that wait for a key derivation do not undo each other", async (t) => {
  const home = startComputer(t);
  await home.startCore().setup(PASSWORD);
  const away = startComputer(t, home);
  const vault = away.startCore();
  await vault.unlock(PASSWORD);
  const [other] = vault.listDevices().filter(({ current }) => !current);
  assert.ok(other);
  // The password change waits for scrypt while the revocation is already queued. If it wrote back
  // metadata read before the other had finished, the revoked device would return.
  await Promise.all([vault.changePassword(PASSWORD, "another horse"), vault.revokeDevice(other.id)]);
  assert.equal((await vault.status()).deviceCount, 1, "a device revoked during a change of the password stays revoked");

  const fresh = startComputer(t).startCore();
  // The first call creates the vault. The second finds it and is refused, whereas `setupAuto`
  // leaves an existing vault alone and succeeds.
  const results = await Promise.allSettled([fresh.setup(PASSWORD), fresh.setup("second horse"), fresh.setupAuto()]);
  assert.deepEqual(
    results.map(({ status }) => status),
    ["fulfilled", "rejected", "fulfilled"],
  );
});

test("on a full disk the recovery password opens the vault too, and this computer is trusted later", async (t) => {
  const home = startComputer(t);
  const first = home.startCore();
  await first.setup(PASSWORD);
  const away = startComputer(t, home);
  const file = new JsonStore(() => path.join(away.directory, "credential-vault.json"));
  const vault = new CredentialVault(file, away.secureStorage);
  const full = mock.method(file, "write", () => Promise.reject(new Error("ENOSPC")));
  await vault.unlock(PASSWORD);
  assert.equal(vault.decrypt(first.encrypt("secret")), "secret");
  full.mock.restore();
  // The device id is set after a successful write, so the failed attempt left it unset and this
  // unlock tries to store the record again.
  await vault.unlock(PASSWORD);
  assert.equal(away.startCore().isUnlocked, true);
});

test("a backup's secrets are translated into an unlocked vault and adopted by a locked one", async (t) => {
  const home = startComputer(t);
  const source = home.startCore();
  // Nothing was set up before: the export creates the vault and makes its password the recovery
  // password. The next export has to match it.
  const bundle = await source.exportBundle(PASSWORD);
  const again = await source.exportBundle(PASSWORD);
  assert.notEqual(bundle.kdf.salt, again.kdf.salt);
  await assert.rejects(source.exportBundle("another horse"), /凭据密码错误或凭据库已损坏/);
  const secret = source.encrypt("secret");

  const other = startComputer(t);
  const target = other.startCore();
  await target.setupAuto();
  // By slot: an empty entry passes unchanged, the backup's secret is sealed anew, a text without
  // the portable prefix gives null, and so does one that the backup's key cannot open. Hence slots
  // 2 and 3 are skipped.
  const secrets = ["", secret, "safe:abc", target.encrypt("of another key")];
  await assert.rejects(target.translateSecrets("wrong horse", bundle, secrets), /凭据密码错误，或该备份的凭据包已损坏/);
  const translated = await target.translateSecrets(PASSWORD, again, secrets);
  assert.deepEqual([translated.adopted, translated.skippedSlots], [false, [2, 3]]);
  assert.deepEqual([translated.secrets[0], target.decrypt(translated.secrets[1] ?? "")], ["", "secret"]);

  const locked = startComputer(t, other);
  const before = locked.readMetadata();
  const adopting = locked.startCore();
  // A locked vault takes over the backup's key, so the secrets come back untouched, even the one
  // that is not portable, and no slot is reported.
  const adopted = await adopting.translateSecrets(PASSWORD, bundle, [secret, "safe:abc"]);
  assert.deepEqual(adopted, { adopted: true, secrets: [secret, "safe:abc"], skippedSlots: [] });
  assert.equal(adopting.decrypt(secret), "secret");
  const [kept] = readdirSync(locked.directory).filter((name) => name.includes("replaced"));
  assert.ok(kept);
  const { metadata } = JSON.parse(readFileSync(path.join(locked.directory, kept), "utf8"));
  assert.deepEqual(metadata, before, "the vault that was replaced is kept");
});

test("devices of an earlier version are taken over, and the longest unused of 21 is forgotten", async (t) => {
  const home = startComputer(t);
  await home.startCore().setup(PASSWORD);
  const { devices, ...metadata } = home.readMetadata();
  // With `devices` gone, the wrapped key stands in the old single field. Opening the vault with it
  // makes the constructor write the new form.
  home.writeMetadata({ ...metadata, version: 1, autoWrappedKey: devices[0].wrappedKey });
  const vault = home.startCore();
  const [device] = vault.listDevices();
  assert.ok(device);
  const { id, name, current } = device;
  assert.deepEqual([name, current], ["旧版授权设备", true]);
  await allFilesWritten();
  const stored = home.readMetadata();
  assert.deepEqual([stored.version, stored.devices[0].id, stored.autoWrappedKey], [2, id, undefined]);

  // "device 0" was last used at 100 and "device 19" at 81. Unlocking adds a 21st record dated now,
  // and the cut to 20 after sorting drops "device 19".
  const others = Array.from({ length: 20 }, (_, age) => ({
    ...devices[0],
    id: `device ${age}`,
    lastUsedAt: 100 - age,
  }));
  home.writeMetadata({ ...metadata, devices: others });
  const away = startComputer(t, home).startCore();
  await away.unlock(PASSWORD);
  const ids = away.listDevices().map((device) => device.id);
  assert.deepEqual([ids.length, ids.includes("device 0"), ids.includes("device 19")], [20, true, false]);
});

test("where the system keeps no secrets, the password alone opens the vault", async (t) => {
  const home = startComputer(t);
  home.secureStorage.isAvailable = false;
  const vault = home.startCore();
  // The refusal comes before anything is written, so the vault remains unconfigured and `setup`
  // can follow.
  await assert.rejects(vault.setupAuto(), /当前系统无法使用安全自动登录/);
  assert.equal((await vault.status()).configured, false);
  await vault.setup(PASSWORD);
  const secret = vault.encrypt("secret");

  const restarted = home.startCore();
  assert.equal((await restarted.status()).unlocked, false);
  await restarted.unlock(PASSWORD);
  assert.equal(restarted.decrypt(secret), "secret");
});

test("a key ring that wakes up late opens the vault, and one that has gone for good can be given up", async (t) => {
  const home = startComputer(t);
  const first = home.startCore();
  await first.setupAuto();
  const secret = first.encrypt("secret");
  const { secureStorage } = home;
  const wakeUp = async () => {
    secureStorage.isAvailable = true;
  };

  secureStorage.isAvailable = false;
  const vault = home.startCore();
  assert.equal((await vault.status()).unlocked, false);
  // Each `status` call tries the key ring again, and a failed try must leave the vault able to
  // open later.
  assert.equal((await vault.status()).unlocked, false);
  secureStorage.retry = wakeUp;
  await assert.rejects(vault.resetAuto(), /当前凭据库不允许无恢复重置/, "it opens after all");
  assert.equal(vault.decrypt(secret), "secret");

  // Now `retry` changes nothing and giving up the key ring makes storage available. The reset then
  // starts with a new random key, so the old secret no longer opens.
  Object.assign(secureStorage, { isAvailable: false, retry: async () => {}, giveUpKeyRing: wakeUp });
  const lost = home.startCore();
  await lost.resetAuto();
  assert.equal((await lost.status()).unlocked, true);
  assert.throws(() => lost.decrypt(secret));
});
