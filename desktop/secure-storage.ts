import { fork } from "node:child_process";
import { createCipheriv, createDecipheriv, createHash, randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import type { SecureStorage } from "./types.ts";

/** How the key is kept: its text, or null when none is there yet. It fails where the system has no key ring. */
export interface KeyRing {
  read(): Promise<string | null>;
  write(key: string): Promise<void>;
}

const KEY_RING_PROGRAM = new URL("./key-ring-process.ts", import.meta.url);
/** A key ring that takes longer is locked, and asks the user for its password. */
const USUAL_ANSWER_MS = 2000;
const NAME_LENGTH = 4;
const IV_LENGTH = 12;
const TAG_LENGTH = 16;

/**
 * Opens the storage with the user's key. Where no key can be had, it is not available, and neither is it while a locked
 * key ring asks the user for its password.
 */
export async function openSecureStorage(
  ring: KeyRing = systemKeyRing,
  directory = keyDirectory(),
): Promise<SecureStorage> {
  const keyFile = path.join(directory, "storage.key");
  const ringMarker = path.join(directory, "storage.key-is-in-the-key-ring");
  // Without a folder to write to there is no stored key; the user then opens the vault with a password.
  const findKeys = async () => (await readKeys(ring, keyFile, ringMarker).catch(() => [])).map(nameKey);
  let keys: ReturnType<typeof nameKey>[] = [];
  // A locked key ring shows the user a window for each question.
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
 * The user's keys as texts: the first seals, each opens what it has sealed. A key in the key ring is preferred. One in a
 * file keeps opening what it sealed, also after a key ring has come.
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
    // What the key in the ring has sealed must not be taken for lost, and nothing new sealed with another key.
    return existsSync(ringMarker) ? [] : [keyInFile(keyFile)];
  }
}

/** The key in the file; a new one where there is none yet. */
function keyInFile(keyFile: string): string {
  if (existsSync(keyFile)) return readFileSync(keyFile, "utf8");
  const key = newKey();
  writeFileSync(`${keyFile}.new`, key, { mode: 0o600, flush: true });
  renameSync(`${keyFile}.new`, keyFile);
  return key;
}

const newKey = () => randomBytes(32).toString("base64");

/** The sealed bytes begin with a short name of their key. */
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

/** In this process a locked key ring would occupy a thread for as long as it asks the user, and an exit would wait. */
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

/** Outside the data directory, so that a copy of that directory opens nothing. */
function keyDirectory(): string {
  const places: Partial<Record<NodeJS.Platform, string>> = {
    win32: process.env.LOCALAPPDATA,
    darwin: path.join(os.homedir(), "Library"),
  };
  const place = places[process.platform] ?? process.env.XDG_DATA_HOME ?? path.join(os.homedir(), ".local", "share");
  return path.join(place, "zyravik-key");
}
