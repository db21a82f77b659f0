import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { generateKeyPairSync, type KeyObject } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { readPrivateKey } from "./private-key.ts";

const directory = mkdtempSync(join(tmpdir(), "zyravik-keys-"));
after(() => rmSync(directory, { recursive: true }));

const pkcs8 = (key: KeyObject, passphrase: string) =>
  key.export({ type: "pkcs8", format: "pem", ...(passphrase ? { cipher: "aes-256-cbc", passphrase } : {}) }).toString();

for (const passphrase of ["", "芝麻 open"]) {
  const kind = passphrase ? "encrypted" : "plain";
  for (const [name, { privateKey }, type] of [
    ["RSA", generateKeyPairSync("rsa", { modulusLength: 2048 }), "ssh-rsa"],
    ["ECDSA", generateKeyPairSync("ec", { namedCurve: "P-384" }), "ecdsa-sha2-nistp384"],
    ["Ed25519", generateKeyPairSync("ed25519"), "ssh-ed25519"],
  ] as const) {
    test(`a ${kind} ${name} key of the key store signs as itself`, () => {
      const key = readPrivateKey(pkcs8(privateKey, passphrase), passphrase);
      assert.equal(key.type, type);
      assert.equal(key.verify("challenge", key.sign("challenge") as Buffer), true);
    });
  }

  test(`a ${kind} key file of OpenSSH is read`, () => {
    const path = join(directory, kind);
    execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", passphrase, "-f", path]);
    assert.equal(readPrivateKey(readFileSync(path, "utf8"), passphrase).type, "ssh-ed25519");
    if (passphrase) {
      const text = readFileSync(path, "utf8");
      assert.throws(() => readPrivateKey(text, ""), /需要密钥密码/);
      assert.throws(() => readPrivateKey(text, "open sesame"), /^Error: publickey: wrong passphrase/);
    }
  });
}

test("a missing passphrase, a wrong one and a text that is no key are told apart", () => {
  const { privateKey } = generateKeyPairSync("ed25519");
  const locked = pkcs8(privateKey, "right");
  assert.throws(() => readPrivateKey(locked, ""), /需要密钥密码/);
  // A few of these seem to decrypt the key.
  for (let count = 0; count < 1000; count++) {
    assert.throws(() => readPrivateKey(locked, `wrong ${count}`), /publickey: wrong passphrase/);
  }
  const ofOtherType = pkcs8(generateKeyPairSync("x25519").privateKey, "right");
  assert.throws(() => readPrivateKey(ofOtherType, "right"), /Unable to parse private key \(Unsupported key type/);
  assert.throws(() => readPrivateKey(locked.replace(/\n.{20}/, "\n"), "right"), /Unable to parse private key/);
  assert.throws(() => readPrivateKey("", ""), /没有已保存的私钥/);
  for (const text of ["ssh-ed25519 AAAA", "-----BEGIN PRIVATE KEY-----\nAAAA\n-----END PRIVATE KEY-----"]) {
    assert.throws(() => readPrivateKey(text, ""), /publickey: Unable to parse private key \(/);
  }
  const ofPutty = "PuTTY-User-Key-File-3: ssh-ed25519\r\nEncryption: none\r\nComment: work\r\nPublic-Lines: 2\r\n";
  assert.throws(() => readPrivateKey(ofPutty, ""), /Unable to parse private key in the format of PuTTY/);
});
