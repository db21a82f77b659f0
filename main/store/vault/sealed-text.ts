import { createCipheriv, createDecipheriv, randomBytes, scrypt } from "node:crypto";
import { promisify } from "node:util";
import { coreFailure } from "../../../bridge/error-kinds.ts";
import { MIN_VAULT_PASSWORD_LENGTH } from "../../../bridge/limits.ts";

const SCRYPT_N = 32_768;
const SCRYPT_R = 8;
const SCRYPT_P = 1;
/** These parameters need 32 MiB, which is already beyond the default bound. */
const SCRYPT_MAX_MEMORY = 64 * 1024 * 1024;
export const SCRYPT_PARAMETERS = { N: SCRYPT_N, r: SCRYPT_R, p: SCRYPT_P };

export const KEY_LENGTH = 32;
const IV_LENGTH = 12;

const deriveKey = promisify<string, Buffer, number, object, Buffer>(scrypt);

/** Seals bytes under a 32-byte key: the IV, the tag and the ciphertext of AES-256-GCM in Base64, joined by dots. */
export function seal(key: Uint8Array, plain: Uint8Array): string {
  const iv = randomBytes(IV_LENGTH);
  const cipher = createCipheriv("aes-256-gcm", key, iv);
  const sealed = Buffer.concat([cipher.update(plain), cipher.final()]);
  return [iv, cipher.getAuthTag(), sealed].map((part) => part.toString("base64")).join(".");
}

/** Fails for a text that was changed or sealed under another key. */
export function open(key: Uint8Array, text: string): Buffer {
  const [iv, tag, sealed, ...extra] = text.split(".").map((part) => Buffer.from(part, "base64"));
  if (!iv || !tag || !sealed || extra.length > 0) throw coreFailure("凭据库数据格式无效");
  const decipher = createDecipheriv("aes-256-gcm", key, iv, { authTagLength: 16 }).setAuthTag(tag);
  try {
    return Buffer.concat([decipher.update(sealed), decipher.final()]);
  } catch (cause) {
    throw coreFailure("已保存的凭据无法解密，请重新输入", { cause });
  }
}

/** Derives the password's key, away from the event thread, and overwrites it as soon as `use` is done. */
async function withWrappingKey<Result>(password: string, salt: Buffer, use: (key: Buffer) => Result): Promise<Result> {
  if (password.length < MIN_VAULT_PASSWORD_LENGTH) throw coreFailure("凭据密码至少需要 8 个字符");
  const key = await deriveKey(password, salt, KEY_LENGTH, { ...SCRYPT_PARAMETERS, maxmem: SCRYPT_MAX_MEMORY });
  try {
    return use(key);
  } finally {
    key.fill(0);
  }
}

/** A key under a password, with the salt that belongs to it. */
export interface WrappedKey {
  salt: string;
  wrappedKey: string;
}

export async function wrapKey(password: string, key: Uint8Array): Promise<WrappedKey> {
  const salt = randomBytes(16);
  const wrappedKey = await withWrappingKey(password, salt, (wrappingKey) => seal(wrappingKey, key));
  return { salt: salt.toString("base64"), wrappedKey };
}

/** Gives nothing when the password is wrong or the key damaged. The caller overwrites the key after its use. */
export function unwrapKey(password: string, { salt, wrappedKey }: WrappedKey): Promise<Buffer | undefined> {
  return withWrappingKey(password, Buffer.from(salt, "base64"), (wrappingKey) => {
    let key: Buffer;
    try {
      key = open(wrappingKey, wrappedKey);
    } catch {
      return undefined;
    }
    if (key.length === KEY_LENGTH) return key;
    key.fill(0);
    return undefined;
  });
}
