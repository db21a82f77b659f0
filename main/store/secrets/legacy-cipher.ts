/*
 * Seals text with AES-256-GCM under a key that scrypt derives from a secret and a salt in a local
 * JSON file. The file is made when something is first sealed; opening alone does not make it.
 * Opening tries the own key, then that of the earlier values, and both stay in memory once
 * derived.
 */
import { createCipheriv, createDecipheriv, randomBytes, scryptSync } from "node:crypto";
import fs from "node:fs";
import path from "node:path";
import { coreFailure } from "../../../bridge/error-kinds.ts";

const ALGORITHM = "aes-256-gcm";
const KEY_LENGTH = 32;
const IV_LENGTH = 16;

interface KeyValues {
  secret: string;
  salt: string;
}

/**
 * The last resort for a secret: a key that lies in a file which only this user can read. Values of an earlier
 * installation, given by whoever runs this one, open what that installation sealed; nothing new is sealed with them.
 */
export class LegacyCipher {
  readonly #locateKeyFile: () => string;
  readonly #earlier: KeyValues | undefined;
  #ownKey: Buffer | undefined;
  #earlierKey: Buffer | undefined;

  constructor(locateKeyFile: () => string, earlier?: KeyValues) {
    this.#locateKeyFile = locateKeyFile;
    this.#earlier = earlier;
  }

  encrypt(text: string): string {
    // Only a file that does not exist leads to new values; one that is unreadable or malformed
    // throws here instead.
    this.#ownKey ??= deriveLegacyKey(this.#readOwnValues() ?? this.#makeOwnValues());
    const iv = randomBytes(IV_LENGTH);
    const cipher = createCipheriv(ALGORITHM, this.#ownKey, iv);
    const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    return [iv, cipher.getAuthTag(), sealed].map((part) => part.toString("hex")).join(":");
  }

  decrypt(text: string): string {
    for (const key of this.#keys()) {
      try {
        return decryptWith(key, text);
      } catch {
        // Sealed with the other key, or damaged.
      }
    }
    throw coreFailure("密码解密失败：不支持的加密格式或数据已损坏");
  }

  /**
   * Yields one key at a time, so the slow derivation of the earlier one is skipped when the own
   * key fits. An error in reading the key file arises outside the `try` in `decrypt` and reaches
   * the caller.
   */
  *#keys(): Generator<Buffer> {
    const own = this.#ownKey ? undefined : this.#readOwnValues();
    if (own) this.#ownKey = deriveLegacyKey(own);
    if (this.#ownKey) yield this.#ownKey;
    if (this.#earlier) this.#earlierKey ??= deriveLegacyKey(this.#earlier);
    if (this.#earlierKey) yield this.#earlierKey;
  }

  #readOwnValues(): KeyValues | undefined {
    try {
      return JSON.parse(fs.readFileSync(this.#locateKeyFile(), "utf8")) as KeyValues;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
      throw error;
    }
  }

  #makeOwnValues(): KeyValues {
    const values = { secret: randomBytes(32).toString("base64"), salt: randomBytes(16).toString("base64") };
    const file = this.#locateKeyFile();
    fs.mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
    // `wx` fails if the file exists, so values that sealed secrets depend on are not overwritten;
    // `flush` puts them on the disk before anything is sealed with them.
    fs.writeFileSync(file, JSON.stringify(values), { flag: "wx", mode: 0o600, flush: true });
    return values;
  }
}

const deriveLegacyKey = ({ secret, salt }: KeyValues): Buffer =>
  scryptSync(secret, salt, KEY_LENGTH, { N: 16_384, r: 8, p: 1 });

function decryptWith(key: Buffer, text: string): string {
  const [iv, tag, sealed] = text.split(":").map((part) => Buffer.from(part, "hex"));
  if (!iv || !tag || !sealed) throw new Error("The sealed text is incomplete");
  const decipher = createDecipheriv(ALGORITHM, key, iv, { authTagLength: 16 }).setAuthTag(tag);
  // `final` throws when the tag does not match, so a wrong key gives an error and no garbled text.
  return Buffer.concat([decipher.update(sealed), decipher.final()]).toString("utf8");
}
