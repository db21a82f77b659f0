import { createPrivateKey, type KeyObject } from "node:crypto";
import type { ParsedKey } from "ssh2";
import { coreFailure, errorOfKind } from "../../../bridge/error-kinds.ts";
import { ssh2 } from "./ssh2-internals.ts";

/** Of these keys, only some older ones can be read. */
const PUTTY_FORMAT = /^\s*PuTTY-User-Key-File/;
const LOCKED = /passphrase|decrypt|integrity check|MAC mismatch/i;

/** Reads a private key in any common format: OpenSSH, PEM, PuTTY and PKCS#8, which the key store writes. */
export function readPrivateKey(text: string, passphrase: string): ParsedKey {
  if (!text.trim()) throw coreFailure("此连接没有已保存的私钥，请编辑连接并重新输入", { kind: "permanent" });
  try {
    const key = /-----BEGIN (ENCRYPTED )?PRIVATE KEY-----/.test(text) ? fromPkcs8(text, passphrase) : text;
    const parsed = ssh2.utils.parseKey(key, passphrase);
    if (parsed instanceof Error) throw parsed;
    const [first] = Array.isArray(parsed) ? parsed : [parsed];
    if (!first?.isPrivateKey()) throw new Error("this is a public key");
    return first;
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error);
    const isLocked = LOCKED.test(reason) || (/DECODER/.test(reason) && canBeDecrypted(text));
    if (isLocked && !passphrase) {
      throw coreFailure("私钥受密码保护，需要密钥密码", { kind: "passphrase-required", cause: error });
    }
    const format = PUTTY_FORMAT.test(text) ? " in the format of PuTTY" : "";
    const summary = isLocked ? "wrong passphrase for the private key" : `Unable to parse private key${format}`;
    const kind = isLocked ? "passphrase-required" : "permanent";
    throw errorOfKind(kind, `publickey: ${summary} (${reason})`, { cause: error });
  }
}

/**
 * Whether an encrypted key is undamaged. One wrong passphrase in 256 seems to decrypt it, and the result cannot be read,
 * as if the key were damaged. Other passphrases then show that it is not.
 */
const canBeDecrypted = (text: string): boolean =>
  ["1", "2", "3", "4"].some((passphrase) => {
    try {
      createPrivateKey({ key: text, passphrase });
      return true;
    } catch (error) {
      return LOCKED.test((error as Error).message);
    }
  });

/**
 * Converts a PKCS#8 key, which the SSH library cannot read, to an older PEM format or, for Ed25519, to the OpenSSH
 * format.
 */
function fromPkcs8(text: string, passphrase: string): string {
  const key = createPrivateKey({ key: text, passphrase });
  switch (key.asymmetricKeyType) {
    case "rsa":
      return key.export({ type: "pkcs1", format: "pem" }).toString();
    case "ec":
      return key.export({ type: "sec1", format: "pem" }).toString();
    case "ed25519":
      return ed25519InOpenSshForm(key);
    default:
      throw new Error(`Unsupported key type: ${key.asymmetricKeyType}`);
  }
}

function ed25519InOpenSshForm(key: KeyObject): string {
  const { x = "", d = "" } = key.export({ format: "jwk" });
  const publicKey = Buffer.from(x, "base64url");
  const seed = Buffer.from(d, "base64url");
  const type = field("ssh-ed25519");
  const check = Buffer.alloc(8); // The same number twice: if these differ after decryption, the passphrase was wrong.
  const privatePart = Buffer.concat([
    check,
    type,
    field(publicKey),
    field(Buffer.concat([seed, publicKey])),
    field("key"),
  ]);
  const padding = Buffer.from(Array.from({ length: -privatePart.length & 7 }, (_, index) => index + 1));
  const blob = Buffer.concat([
    Buffer.from("openssh-key-v1\0"),
    field("none"), // cipher
    field("none"), // key derivation
    field(""),
    Buffer.from([0, 0, 0, 1]), // number of keys
    field(Buffer.concat([type, field(publicKey)])),
    field(Buffer.concat([privatePart, padding])),
  ]);
  const lines = blob.toString("base64").match(/.{1,70}/g) ?? [];
  return ["-----BEGIN OPENSSH PRIVATE KEY-----", ...lines, "-----END OPENSSH PRIVATE KEY-----", ""].join("\n");
}

/** The bytes with their length before them, as SSH encodes every text. */
function field(content: string | Buffer): Buffer {
  const bytes = Buffer.from(content);
  const length = Buffer.alloc(4);
  length.writeUInt32BE(bytes.length);
  return Buffer.concat([length, bytes]);
}
