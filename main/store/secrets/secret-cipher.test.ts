/*
 * Drives the stores' secret handling from end to end on a data directory of its own: which form a
 * secret is sealed in, how older forms move into the vault's, and what becomes of secrets whose
 * vault is gone. The three tests share the stores and depend on their order. The first switches
 * the secure storage off and on again, the second sets up the vault, and the third needs that
 * vault open.
 */
import assert from "node:assert/strict";
import { createCipheriv, randomBytes, scryptSync } from "node:crypto";
import { readFileSync, statSync } from "node:fs";
import path from "node:path";
import { after, test } from "node:test";
import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import { openStoredData } from "../../../tests/support/stored-data.ts";

const EARLIER = { secret: "an earlier phrase", salt: "an-earlier-salt-2019" };
// Set before the stores are opened, since their cipher can open what `sealAsBefore` makes only
// with these values.
process.env.ZYRAVIK_LEGACY_SECRET = EARLIER.secret;
process.env.ZYRAVIK_LEGACY_SALT = EARLIER.salt;
const data = await openStoredData();
after(data.remove);
const { secureStorage, stores } = data;
/**
 * Imported here and not at the top, because static imports are evaluated before the two variables
 * above are set.
 */
const { CredentialVault } = await import("../vault/credential-vault.ts");
const { JsonStore } = await import("../../utils/json-store.ts");
const { connectionStore, decryptConnectionSecrets, decryptPassword, encryptPassword, isEncryptedSecret } = stores;

/** As an earlier installation sealed it, with an IV of 16 bytes. */
function sealAsBefore(text: string): string {
  // The same scrypt parameters as in `deriveLegacyKey`; with others the key would differ and the
  // tag would not match.
  const key = scryptSync(EARLIER.secret, EARLIER.salt, 32, { N: 16384, r: 8, p: 1 });
  const iv = randomBytes(16);
  const cipher = createCipheriv("aes-256-gcm", key, iv);
  const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
  return [iv, cipher.getAuthTag(), sealed].map((part) => part.toString("hex").toUpperCase()).join(":");
}

test("before the vault is open a secret gets the best form that the computer has", () => {
  assert.match(encryptPassword("密码"), /^safe:/);
  secureStorage.isAvailable = false;
  const sealed = encryptPassword("密码");
  // IV and tag have 16 bytes each, so 32 hex digits; the two characters take 3 bytes each in
  // UTF-8, which makes 6 bytes or 12 digits.
  assert.match(sealed, /^[0-9a-f]{32}:[0-9a-f]{32}:[0-9a-f]{12}$/);
  // The second text fails under the own key first and is then opened with the earlier one.
  assert.deepEqual([decryptPassword(sealed), decryptPassword(sealAsBefore("old"))], ["密码", "old"]);
  const keyFile = path.join(data.directory, "local-secret.json");
  assert.equal(statSync(keyFile).mode & 0o077, 0, "only this user can read the key");
  assert.ok(!readFileSync(keyFile, "utf8").includes(EARLIER.secret), "nothing new is sealed with shared values");

  // The first needs the secure storage, which is off; the second has the legacy form, but its tag
  // of one byte is rejected under either key.
  for (const [text, failure] of [
    ["safe:AAAA", /当前系统无法解密已保存的凭据/],
    ["ab:cd:ef", /密码解密失败：不支持的加密格式或数据已损坏/],
  ] as const) {
    assert.equal(isEncryptedSecret(text), true);
    assert.throws(() => decryptPassword(text), failure);
  }
  for (const typed of ["", "plain", "a:b:xyz"]) {
    assert.deepEqual([isEncryptedSecret(typed), decryptPassword(typed)], [false, typed]);
  }
  secureStorage.isAvailable = true;
});

test("one listing after the unlock brings every older form into the vault's, and the next writes nothing", async () => {
  // Without the `safe:` mark, only an attempt to open it tells this form from typed text.
  const bare = secureStorage.encrypt("bare").toString("base64");
  const safe = `safe:${secureStorage.encrypt("safe").toString("base64")}`;
  const login = { host: " [::1] ", port: 22, username: "u", authMethod: "password" } as const;
  const record = {
    ...login,
    host: "[::1]",
    id: "c",
    name: "c",
    type: "ssh",
    password: safe,
    privateKey: bare,
    passphrase: sealAsBefore("legacy"),
    proxy: { type: "socks5", host: "[::2]", port: 1, password: "typed" },
    proxyJump: [
      { ...login, host: "[::3]", password: safe },
      { ...login, host: "jump", passphrase: "ab:cd:ef" },
    ],
    algorithms: { kex: ["kept"] },
  } as ConnectionConfig;
  await connectionStore.saveAll([record]);
  assert.equal((await connectionStore.getAll())[0]?.password, safe, "the vault is not open yet");

  await stores.getCredentialVault().setupAuto();
  const [migrated] = await connectionStore.getAll();
  assert.ok(migrated);
  const stored = data.readText("connections.json");
  const { password, privateKey, passphrase, proxy, proxyJump } = migrated;
  for (const secret of [password, privateKey, passphrase, proxy?.password, proxyJump?.[0]?.password]) {
    assert.match(secret ?? "", /^portable:v1:/);
  }
  assert.equal(proxyJump?.[1]?.passphrase, "ab:cd:ef", "what cannot be opened stays as it was");
  // This listing finds only the vault's form and one secret that still cannot be opened, so the
  // file's text must stay the same.
  await connectionStore.getAll();
  assert.equal(data.readText("connections.json"), stored);

  // The second jump host is cut off because its passphrase would make the whole call throw, as the
  // last assertion shows.
  const { proxyJump: jumps = [], ...opened } = decryptConnectionSecrets({
    ...migrated,
    proxyJump: proxyJump?.slice(0, 1),
  });
  assert.deepEqual(
    [opened.host, opened.password, opened.privateKey, opened.passphrase, opened.proxy?.host, opened.proxy?.password],
    ["::1", "safe", "bare", "legacy", "::2", "typed"],
  );
  assert.deepEqual([jumps[0]?.host, jumps[0]?.password, jumps[0]?.privateKey], ["::3", "safe", ""]);
  assert.throws(() => decryptConnectionSecrets(migrated), /密码解密失败/);
});

test("secrets of a vault that is gone are left out, and stay stored in case it turns up again", async () => {
  // A second vault with a file of its own: its secrets carry the portable form, but the vault that
  // the stores use cannot open them.
  const lost = new CredentialVault(new JsonStore(() => path.join(data.directory, "lost.json")), secureStorage);
  await lost.setupAuto();
  const secret = lost.encrypt("secret");
  const login = { host: "h", port: 22, username: "u", authMethod: "publickey", passphrase: secret } as const;
  const proxy = { type: "socks5", host: "p", port: 1, username: "u", password: secret } as const;
  const key = { type: "ed25519", bits: 256, publicKey: "", privateKey: secret, createdAt: 1, updatedAt: 1 } as const;
  const { settingsStore, keyStore } = stores;
  await connectionStore.saveAll([{ ...login, id: "c", name: "c", type: "ssh", proxy, proxyJump: [{ ...login }] }]);
  await keyStore.save({ ...key, id: "k", name: "k" });
  await settingsStore.change((settings) => Object.assign(settings.proxy, { password: secret }));

  const [given] = await connectionStore.getAll();
  assert.ok(given);
  const privateKey = encryptPassword("new key");
  // The editor gives an id to each jump host that has none.
  const proxyJump = given.proxyJump?.map((jump) => ({ ...jump, id: "jump" }));
  // The stored jump host has no id, so `withLostSecrets` finds it by host, port and username; the
  // page's empty secrets must not count as deletions.
  await connectionStore.save({ ...given, privateKey, proxyJump }, given);
  const settings = await settingsStore.get();
  // Only the host differs from the copy that was read; the empty password in both must leave the
  // stored one alone.
  await settingsStore.save({ ...settings, proxy: { ...settings.proxy, host: "moved" } }, settings);
  const [saved] = await connectionStore.getAll();
  assert.ok(saved);
  const opened = decryptConnectionSecrets(saved);
  assert.deepEqual(
    [opened.privateKey, opened.passphrase, opened.proxy?.password, opened.proxyJump?.[0]?.passphrase],
    ["new key", "", "", ""],
  );
  assert.deepEqual([settings.proxy.password, (await keyStore.listWithSecrets())[0]?.privateKey], ["", ""]);

  const { connections } = data.readJson("connections.json");
  assert.deepEqual(
    [connections.c.passphrase, connections.c.proxy.password, connections.c.proxyJump[0].passphrase],
    [secret, secret, secret],
  );
  // Both share host, port and username, so only the id can tell which stored passphrase belongs to
  // which.
  const jumps = ["kept", "removed"].map((id) => ({ ...login, id }));
  await connectionStore.saveAll([{ ...saved, proxyJump: jumps }]);
  const [before] = await connectionStore.getAll();
  assert.ok(before);
  // The removed host must not come back from the stored list, while the other, given out without
  // its passphrase, keeps the stored one.
  await connectionStore.save({ ...before, proxyJump: before.proxyJump?.slice(0, 1) }, before);
  assert.deepEqual(data.readJson("connections.json").connections.c.proxyJump, jumps.slice(0, 1));
  assert.equal(data.readJson("settings.json").proxy.password, secret);
  assert.equal(data.readJson("keystore.json").ssh_keys.k.privateKey, secret);
});
