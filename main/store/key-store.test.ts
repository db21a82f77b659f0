/*
 * Checks key pairs from their making to the loss of their secrets, through the same bridge that a
 * page uses. The first tests generate four keys, and the next one works on those stored records,
 * so the order matters. The last starts a separate process, because it measures whether key making
 * blocks an exit.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { createPrivateKey, createPublicKey } from "node:crypto";
import { once } from "node:events";
import { after, test } from "node:test";
import { openStoredData } from "../../tests/support/stored-data.ts";

const data = await openStoredData();
after(data.remove);
data.registerHandlers();
const { keystore, vault } = data.openBridgedPage().zyravik;

// The columns are the type, the size asked for, the size expected and the curve. ECDSA has no
// 4096-bit curve, so that request has to end at 256.
for (const [type, askedBits, bits, curve] of [
  ["ecdsa", 384, 384, "secp384r1"],
  ["ecdsa", 4096, 256, "prime256v1"],
  ["ed25519", 4096, 256, undefined],
  ["rsa", 2048, 2048, undefined],
] as const) {
  test(`a new ${type} key asked for with ${askedBits} bits has ${bits}`, async () => {
    const key = await keystore.generate("key", type, askedBits, "phrase");
    assert.deepEqual([key.bits, key.passphrase && data.stores.decryptPassword(key.passphrase)], [bits, "phrase"]);
    const pem = data.stores.decryptPassword(key.privateKey);
    const privateKey = createPrivateKey({ key: pem, passphrase: "phrase" });
    assert.equal(createPublicKey(privateKey).export({ type: "spki", format: "pem" }), key.publicKey);
    assert.equal(privateKey.asymmetricKeyDetails?.namedCurve, curve);
    // A SHA-256 hash has 32 bytes, which make 43 base64 characters once the padding is gone.
    assert.match(key.fingerprint ?? "", /^SHA256:[A-Za-z0-9+/]{43}$/);
  });
}

test("keys keep their secrets sealed, for lists and backups, until the vault's key is gone", async () => {
  await vault.setupAuto();
  const stored = await keystore.listForBackup();
  assert.ok(
    stored.every(({ privateKey }) => privateKey.startsWith("portable:v1:")),
    "sealed anew by the vault",
  );
  assert.ok(
    (await keystore.list()).every(({ privateKey, passphrase }) => privateKey === "" && passphrase === undefined),
  );

  const [first, ...others] = stored;
  assert.ok(first);
  // Saves a record whose private key is already sealed: it must come back unchanged, while the
  // empty pass phrase counts as none and disappears.
  await keystore.save({ ...first, passphrase: "", name: "renamed" });
  const [saved] = await keystore.listForBackup();
  assert.ok(saved);
  assert.deepEqual([saved.name, saved.privateKey, saved.passphrase], ["renamed", first.privateKey, undefined]);
  await assert.rejects(keystore.save({ ...first, comment: "x" } as never));
  await assert.rejects(keystore.generate("key", "rsa", 256));
  for (const { id } of others) await keystore.delete(id);
  await data.stores.keyStore.clearSecrets();
  assert.deepEqual(await keystore.listForBackup(), [{ ...saved, privateKey: "" }]);
});

test("large keys that are being made hold up neither the files nor the exit", async () => {
  // The child exits with 1 if a key is finished first and with 0 once a file call returns. Four
  // jobs would fill libuv's default thread pool, which file calls share, and keep that call
  // waiting.
  const program = `
    const { generateKeyPair } = await import(${JSON.stringify(import.meta.resolve("./key-store.ts"))});
    for (let key = 0; key < 4; key++) generateKeyPair("rsa", 16384).then(() => process.exit(1));
    await (await import("node:fs/promises")).stat(".");
    process.exit(0);`;
  const [code] = await once(spawn(process.execPath, ["--input-type=module", "-e", program]), "exit");
  assert.equal(code, 0);
});
