/*
 * Exercises `openSecureStorage` with key rings made of plain objects, so that the system's own key
 * ring is not touched. Opening the storage again on the same directory stands for a new start of
 * the program: only the files there and the ring's key carry over. Bytes sealed by one opening are
 * given to another, and whether they can be decrypted shows which keys that opening found.
 */
import assert from "node:assert/strict";
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import test from "node:test";
import { createHome } from "../tests/support/browser.ts";
import { type KeyRing, openSecureStorage } from "./secure-storage.ts";

const brokenRing: KeyRing = {
  read: () => Promise.reject(new Error("no key ring here")),
  write: () => Promise.reject(new Error("no key ring here")),
};

/**
 * The methods use the variable `ring` and not `this`, so they still share one key after being
 * copied to another object.
 */
function ringWith(key: string | null = null) {
  const ring = {
    key,
    read: async () => ring.key,
    write: async (next: string) => {
      ring.key = next;
    },
  };
  return ring;
}

test("without a key ring the key is a file that only this user can read", async (t) => {
  const directory = path.join(createHome(t), "key");
  const first = await openSecureStorage(brokenRing, directory);
  const sealed = first.encrypt("密码 😀");
  assert.equal((await openSecureStorage(brokenRing, directory)).decrypt(sealed), "密码 😀");
  // Each call draws a new random IV, so equal texts give different bytes.
  assert.notDeepEqual(first.encrypt("密码 😀"), sealed);
  assert.doesNotMatch(sealed.toString("latin1"), /😀/);
  const [file = ""] = readdirSync(directory);
  // The mask keeps the bits of the group and of others: 0o600 gives 0, while 0o644 would give
  // 0o044.
  assert.equal(statSync(path.join(directory, file)).mode & 0o077, 0);
  assert.equal(statSync(directory).mode & 0o077, 0);

  // The encrypted text comes last, after key name, IV and tag. Changing its last bit leaves the
  // name intact, so the key is found and the failure comes from the tag check.
  sealed[sealed.length - 1] = (sealed.at(-1) ?? 0) ^ 1;
  assert.throws(() => first.decrypt(sealed));
  const other = await openSecureStorage(brokenRing, path.join(createHome(t), "key"));
  assert.throws(() => other.decrypt(first.encrypt("x")), /another user/);
});

test("the key lies in the home directory wherever the program is started", async (t) => {
  const home = createHome(t);
  const { HOME } = process.env;
  t.after(() => {
    Object.assign(process.env, { HOME });
    delete process.env.XDG_DATA_HOME;
  });
  Object.assign(process.env, { HOME: home, XDG_DATA_HOME: "" }); // An empty value means the usual place.
  await openSecureStorage(brokenRing);
  assert.ok(existsSync(path.join(home, ".local/share/zyravik-key/storage.key")));
});

test("a key ring that comes later takes the key over from the file", async (t) => {
  const directory = createHome(t);
  const sealed = (await openSecureStorage(brokenRing, directory)).encrypt("kept");
  const ring = ringWith();
  // Read before the next opening, which deletes the file once the ring holds the same key.
  const key = readFileSync(path.join(directory, "storage.key"), "utf8");
  assert.equal((await openSecureStorage(ring, directory)).decrypt(sealed), "kept");
  assert.equal(ring.key, key);
  assert.equal(existsSync(path.join(directory, "storage.key")), false);
});

test("nothing is lost when a key ring once does not answer", async (t) => {
  const directory = createHome(t);
  const ring = ringWith();
  const sealed = (await openSecureStorage(ring, directory)).encrypt("kept");
  // A copy, because `brokenRing` is shared by the tests and this object is given working methods
  // below.
  const wakingRing = { ...brokenRing };
  // The first opening left the marker file, so a failing ring now yields no key at all instead of
  // a new one in a file.
  const meanwhile = await openSecureStorage(wakingRing, directory);
  assert.equal(meanwhile.isAvailable, false);
  assert.throws(() => meanwhile.encrypt("lost"));
  await meanwhile.retry();
  assert.equal(meanwhile.isAvailable, false);
  Object.assign(wakingRing, ring);
  await meanwhile.retry();
  assert.equal(meanwhile.decrypt(sealed), "kept");
});

test("a locked key ring is asked once, and keeps nothing else waiting while the user types its password", async (t) => {
  const directory = createHome(t);
  const ring = ringWith();
  const sealed = (await openSecureStorage(ring, directory)).encrypt("kept");
  const answer = Promise.withResolvers<string>();
  let questions = 0;
  const lockedRing: KeyRing = {
    ...brokenRing,
    read: () => {
      questions += 1;
      return answer.promise;
    },
  };
  // Returns after the two seconds allowed for an answer, with the question still pending.
  const storage = await openSecureStorage(lockedRing, directory);
  assert.deepEqual([storage.isAvailable, storage.isBeingOpened], [false, true]);
  // Both calls join the pending question, so `questions` stays at 1.
  const opened = Promise.all([storage.retry(), storage.retry()]);
  answer.resolve(String(ring.key));
  await opened;
  assert.deepEqual([storage.decrypt(sealed), storage.isBeingOpened, questions], ["kept", false, 1]);
});

test("a missing key ring can be given up, and what its key encrypted can be read when it is back", async (t) => {
  const directory = createHome(t);
  const ring = ringWith();
  const former = (await openSecureStorage(ring, directory)).encrypt("former");
  const storage = await openSecureStorage(brokenRing, directory);
  // Removes the marker and creates a key in the file, which the next opening with a broken ring
  // then finds.
  await storage.giveUpKeyRing();
  const sealed = storage.encrypt("new");
  assert.throws(() => storage.decrypt(former));
  assert.equal((await openSecureStorage(brokenRing, directory)).decrypt(sealed), "new");
  // The two keys differ, so both are kept, and the name at the start of the bytes selects the
  // right one.
  const withRing = await openSecureStorage(ring, directory);
  assert.deepEqual([withRing.decrypt(former), withRing.decrypt(sealed)], ["former", "new"]);
});

test("without any place for a key there is no storage, and nothing fails", async (t) => {
  // A directory cannot be created below a regular file, so reading the keys fails before the ring
  // is asked.
  const file = path.join(createHome(t), "file");
  writeFileSync(file, "");
  assert.equal((await openSecureStorage(brokenRing, path.join(file, "key"))).isAvailable, false);
});
