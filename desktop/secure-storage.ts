import { fork } from "node:child_process";
import { createCipheriv, createDecipheriv, createHash, randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import type { SecureStorage } from "./types.ts";

/** Stores the key as a text. `read` returns null if there is none yet. Both fail if the system has no key ring. */
export interface KeyRing {
  read(): Promise<string | null>;
  write(key: string): Promise<void>;
}

const KEY_RING_PROGRAM = new URL("./key-ring-process.ts", import.meta.url);
/** A key ring that takes longer is locked and is asking the user for its password. */
const USUAL_ANSWER_MS = 2000;
const NAME_LENGTH = 4;
const IV_LENGTH = 12;
const TAG_LENGTH = 16;

/**
 * Opens the storage with the user's key. The storage is not available if there is no key, or while a locked key ring is
 * asking the user for its password.
 */
export async function openSecureStorage(
  ring: KeyRing = systemKeyRing,
  directory = keyDirectory(),
): Promise<SecureStorage> {
  const keyFile = path.join(directory, "storage.key");
  const ringMarker = path.join(directory, "storage.key-is-in-the-key-ring");
  // If the directory cannot be written, there is no stored key, and the user opens the vault with a password.
  const findKeys = async () => (await readKeys(ring, keyFile, ringMarker).catch(() => [])).map(nameKey);
  let keys: ReturnType<typeof nameKey>[] = [];
  // A locked key ring shows a dialog for each request, so there is only one request at a time.
  let question: Promise<void> | undefined;
  const askKeyRing = () => {
    question ??= findKeys().then((found) => {
      keys = found;
      question = undefined;
    });
    return question;
  };
  await Promise.race([askKeyRing(), setTimeout(USUAL_ANSWER_MS, undefined, { ref: false })]);
  return {
    get isAvailable() {
      return keys.length > 0;
    },
    get isBeingOpened() {
      return question !== undefined;
    },
    async retry() {
      if (keys.length === 0) await askKeyRing();
    },
    async giveUpKeyRing() {
      rmSync(ringMarker, { force: true });
      keys = [nameKey(keyInFile(keyFile))];
    },
    encrypt(text) {
      const [first] = keys;
      if (!first) throw new Error("The system's key ring does not answer");
      const iv = randomBytes(IV_LENGTH);
      const cipher = createCipheriv("aes-256-gcm", first.key, iv);
      const sealed = [cipher.update(text, "utf8"), cipher.final()];
      return Buffer.concat([first.name, iv, cipher.getAuthTag(), ...sealed]);
    },
    decrypt(bytes) {
      const [name, iv, tag, sealed] = split(Buffer.from(bytes), NAME_LENGTH, IV_LENGTH, TAG_LENGTH);
      const known = keys.find((candidate) => candidate.name.equals(name));
      if (!known) throw new Error("These bytes were sealed by another user or on another computer");
      const decipher = createDecipheriv("aes-256-gcm", known.key, iv, { authTagLength: TAG_LENGTH }).setAuthTag(tag);
      return Buffer.concat([decipher.update(sealed), decipher.final()]).toString("utf8");
    },
  };
}

/**
 * Returns the user's keys as texts. The first one is used for encryption, and each can decrypt what was encrypted with
 * it. The key in the key ring comes first. A key in a file is kept when a key ring becomes available later, because
 * existing data may need it.
 */
async function readKeys(ring: KeyRing, keyFile: string, ringMarker: string): Promise<string[]> {
  const fileKey = existsSync(keyFile) ? readFileSync(keyFile, "utf8") : null;
  mkdirSync(path.dirname(keyFile), { recursive: true, mode: 0o700 });
  try {
    let ringKey = await ring.read();
    if (!ringKey) {
      await ring.write(fileKey ?? newKey());
      ringKey = await ring.read();
    }
    if (!ringKey) throw new Error("the key ring keeps nothing");
    writeFileSync(ringMarker, "");
    if (ringKey === fileKey) rmSync(keyFile);
    return fileKey && fileKey !== ringKey ? [ringKey, fileKey] : [ringKey];
  } catch {
    // If the key ring holds a key but does not answer, no other key is used. Otherwise existing data would seem to be
    // lost, and new data would be encrypted with a different key.
    return existsSync(ringMarker) ? [] : [keyInFile(keyFile)];
  }
}

/** Returns the key in the file, which is created if it does not exist. */
function keyInFile(keyFile: string): string {
  if (existsSync(keyFile)) return readFileSync(keyFile, "utf8");
  const key = newKey();
  writeFileSync(`${keyFile}.new`, key, { mode: 0o600, flush: true });
  renameSync(`${keyFile}.new`, keyFile);
  return key;
}

const newKey = () => randomBytes(32).toString("base64");

/** Encrypted data begins with a short hash of its key, by which the key is found again. */
function nameKey(text: string) {
  const key = Buffer.from(text, "base64");
  return { key, name: createHash("sha256").update(key).digest().subarray(0, NAME_LENGTH) };
}

function split(bytes: Buffer, ...lengths: [number, number, number]): [Buffer, Buffer, Buffer, Buffer] {
  const [a, b, c] = [lengths[0], lengths[0] + lengths[1], lengths[0] + lengths[1] + lengths[2]];
  return [bytes.subarray(0, a), bytes.subarray(a, b), bytes.subarray(b, c), bytes.subarray(c)];
}

const systemKeyRing: KeyRing = {
  read: () => askKeyRing(),
  write: async (key) => void (await askKeyRing(key)),
};

/**
 * Uses a separate process. In this one, a locked key ring would block a thread until the user has entered the password,
 * and the application could not exit meanwhile.
 */
function askKeyRing(key?: string): Promise<string | null> {
  return new Promise((resolve, reject) => {
    const child = fork(KEY_RING_PROGRAM, { execArgv: [], stdio: ["ignore", "ignore", "ignore", "ipc"] });
    child.on("error", reject);
    child.on("exit", () => reject(new Error("The key ring was not asked")));
    child.once("message", (answer: { key: string | null } | { error: string }) => {
      if ("error" in answer) reject(new Error(answer.error));
      else resolve(answer.key);
      child.disconnect();
    });
    child.send({ key });
  });
}

/** The key lies outside the data directory, so that a copy of that directory cannot be decrypted. */
function keyDirectory(): string {
  const places: Partial<Record<NodeJS.Platform, string>> = {
    win32: process.env.LOCALAPPDATA,
    darwin: path.join(os.homedir(), "Library"),
  };
  const place = places[process.platform] ?? (process.env.XDG_DATA_HOME || path.join(os.homedir(), ".local", "share"));
  return path.join(place, "zyravik-key");
}
