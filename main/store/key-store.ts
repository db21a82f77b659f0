/*
 * Keeps SSH key records in one JSON file, as an object keyed by id under a single top-level key.
 * Secrets are sealed on the way in and are not opened here; callers get them sealed or not at all.
 * Every edit runs inside the file's change step, so reading and writing back cannot be split by
 * another edit. Making a key pair needs no store and happens before the file is touched.
 */
import { createHash, generateKeyPair as generate, randomUUID } from "node:crypto";
import { isDeepStrictEqual, promisify } from "node:util";
import type { JsonRecord } from "../../bridge/json.ts";
import type { SshKeyRecord, SshKeyType } from "../../bridge/records/keys.ts";
import type { JsonStore } from "../utils/json-store.ts";
import { debugLog } from "../utils/logs.ts";
import { generateRsaKeyPair } from "./rsa-keys.ts";
import type { SecretForms } from "./secrets/secret-cipher.ts";

const KEY = "ssh_keys";
export const KEY_FILE_KINDS = { [KEY]: "record" } as const;

/** The user's SSH key pairs, their private keys and pass phrases sealed. */
export class KeyStore {
  readonly #file: JsonStore;
  readonly #secrets: SecretForms;

  constructor(file: JsonStore, secrets: SecretForms) {
    this.#file = file;
    this.#secrets = secrets;
  }

  async list(): Promise<SshKeyRecord[]> {
    return readKeys(this.#file.read()).map(withoutSecrets);
  }

  /** With the secrets as they are stored. Those that no longer open are left out. */
  async listWithSecrets(): Promise<SshKeyRecord[]> {
    const keys = readKeys(this.#file.read());
    return keys.map((key) => mapSecrets(key, (secret) => this.#secrets.leaveOutLost(secret)));
  }

  /** Stores a record, its plain secrets sealed. */
  async save(record: SshKeyRecord): Promise<void> {
    // Secrets may arrive sealed already, from generate or from a caller that sends back a listed
    // record, so this relies on seal leaving those as they are.
    const saved = { ...mapSecrets(record, (secret) => this.#secrets.seal(secret)), updatedAt: Date.now() };
    await this.#file.change((content) => {
      // Replaces the whole record under its id, so a field missing from the new one is gone.
      // Spreading undefined is harmless, which covers a file without keys.
      content[KEY] = { ...(content[KEY] as JsonRecord), [record.id]: saved };
    });
  }

  async delete(id: string): Promise<void> {
    await this.#changeAll((keys) => keys.filter((key) => key.id !== id));
  }

  /** Makes a key pair and stores it. The record comes back as it is stored, its secrets sealed. */
  async generate(name: string, type: SshKeyType, bits = 4096, passphrase?: string): Promise<SshKeyRecord> {
    const pair = await generateKeyPair(type, bits, passphrase);
    const now = Date.now();
    const record: SshKeyRecord = { id: randomUUID(), name, type, ...pair, passphrase, createdAt: now, updatedAt: now };
    // Sealing before the save lets the caller receive the sealed record too, so the plain private
    // key does not leave this method.
    const sealed = mapSecrets(record, (secret) => this.#secrets.seal(secret));
    await this.save(sealed);
    debugLog("keystore", `generated ${type} key: ${name} (${pair.fingerprint})`);
    return sealed;
  }

  /** Brings every secret into the vault's form. */
  async migrateSecrets(): Promise<void> {
    await this.#file.change((content) => {
      const keys = readKeys(content);
      const resealed = keys.map((key) => mapSecrets(key, (secret) => this.#secrets.reseal(secret, `key ${key.id}`)));
      // Answering false skips the write when every secret came back unchanged. Otherwise the
      // callback ends without a value, which counts as a change.
      if (isDeepStrictEqual(keys, resealed)) return false;
      writeKeys(content, resealed);
    });
  }

  /**
   * Keeps names, public keys and fingerprints, but the private keys and pass phrases cannot be
   * recovered from the file afterwards.
   */
  async clearSecrets(): Promise<void> {
    await this.#changeAll((keys) => keys.map(withoutSecrets));
  }

  async #changeAll(edit: (keys: SshKeyRecord[]) => SshKeyRecord[]): Promise<void> {
    await this.#file.change((content) => writeKeys(content, edit(readKeys(content))));
  }
}

const readKeys = (content: JsonRecord) => Object.values(content[KEY] ?? {}) as SshKeyRecord[];
function writeKeys(content: JsonRecord, keys: SshKeyRecord[]): void {
  // Later keys win when two share an id, and an empty list leaves an empty object.
  content[KEY] = Object.fromEntries(keys.map((key) => [key.id, key]));
}

/**
 * The pass phrase is taken out first, so an empty or absent one leaves no property behind and is
 * not passed to the map. The private key is mapped even when it is empty.
 */
function mapSecrets({ passphrase, ...key }: SshKeyRecord, map: (secret: string) => string): SshKeyRecord {
  const mapped = { ...key, privateKey: map(key.privateKey) };
  return passphrase ? { ...mapped, passphrase: map(passphrase) } : mapped;
}

const withoutSecrets = ({ passphrase: _, ...key }: SshKeyRecord): SshKeyRecord => ({ ...key, privateKey: "" });

const CURVES = { 256: "prime256v1", 384: "secp384r1", 521: "secp521r1" };
type NewKeyPair = Pick<SshKeyRecord, "bits" | "privateKey" | "publicKey" | "fingerprint">;

/** An ECDSA size without a curve of its own gets P-256. */
export async function generateKeyPair(type: SshKeyType, bits: number, passphrase?: string): Promise<NewKeyPair> {
  const encoding = {
    publicKeyEncoding: { type: "spki", format: "pem" },
    privateKeyEncoding: { type: "pkcs8", format: "pem", ...(passphrase ? { cipher: "aes-256-cbc", passphrase } : {}) },
  } as const;
  // For example, 384 stays 384, while the default of 4096 becomes 256. This also ensures that the
  // lookup in CURVES finds an entry.
  const curveBits = bits === 384 || bits === 521 ? bits : 256;
  const make = promisify(generate);
  // Pairs each key with its real size, since only RSA takes the requested bits as they are. Any
  // type besides rsa and ecdsa ends up as Ed25519 with 256.
  const [size, { privateKey, publicKey }] =
    type === "rsa"
      ? ([bits, await generateRsaKeyPair({ modulusLength: bits, ...encoding })] as const)
      : type === "ecdsa"
        ? ([curveBits, await make("ec", { namedCurve: CURVES[curveBits], ...encoding })] as const)
        : ([256, await make("ed25519", encoding)] as const);
  return { bits: size, privateKey, publicKey, fingerprint: fingerprintOf(publicKey) };
}

/** Hashes the SPKI bytes, so the result differs from the fingerprint that SSH tools print for the same key. */
function fingerprintOf(publicKeyPem: string): string {
  // Drops the BEGIN and END lines; the line breaks that remain are ignored by the base64 decoder.
  const der = Buffer.from(publicKeyPem.replace(/^-----.*$/gm, ""), "base64");
  return `SHA256:${createHash("sha256").update(der).digest("base64").replace(/=+$/, "")}`;
}
