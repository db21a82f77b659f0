/*
 * Runs real rclone copies against SSH servers, started from a page, and checks the records that
 * come back, the copied files, and which processes and credentials remain. The environment is set
 * before the handlers are imported dynamically, because static imports would run first. The tests
 * share one manager and one `configDir`. They look for processes in /proc, so they need Linux. The
 * quit test comes last, because it runs the cleanup for the whole process.
 */
import assert from "node:assert/strict";
import { randomBytes, randomUUID } from "node:crypto";
import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { after, type TestContext, test } from "node:test";
import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import type { RcloneProgress } from "../../../bridge/records/transfers.ts";
import { createHome } from "../../../tests/support/browser.ts";
import { startSshServer } from "../../../tests/support/ssh-server.ts";
import { assertCopied, createPlaces, type Direction, startTransferCore } from "../../../tests/support/transfers.ts";
import { waitUntil } from "../../../tests/support/wait.ts";

const core = await startTransferCore({ after });
const { server } = core;
/**
 * The comma makes sshd demand both methods, so a copy succeeds only if rclone has got the password
 * and the key.
 */
const strict = await startSshServer({ after }, { config: ["AuthenticationMethods password,publickey"] });
process.env.TMPDIR = createHome({ after });
const configDir = join(process.env.TMPDIR, "zyravik-rclone");
// By default, rclone retries for many seconds when it rejects the server's host key.
process.env.RCLONE_LOW_LEVEL_RETRIES = "1";
(await import("./rclone-handlers.ts")).registerRcloneIpcHandlers();
const { rcloneManager } = await import("./rclone-manager.ts");
const { buildRcloneKnownHosts } = await import("./config-files.ts");

const FILES: Record<string, string | Buffer> = {
  "item/a.bin": randomBytes(300_000),
  "item/深/b c.txt": "text",
  "item/empty/": "",
};

/**
 * The ID is chosen and the listener added before the start, so no record is missed. `ended` is a
 * function, so that a test can first act on the running copy.
 */
async function startCopy(t: TestContext, direction: Direction, changes: Partial<ConnectionConfig> = {}, files = FILES) {
  const { page, session } = await core.openWindow(t, server.connection(changes));
  const { rclone } = page.zyravik;
  const places = createPlaces(server, files);
  const id = randomUUID();
  const records: RcloneProgress[] = [];
  rclone.onProgress((transferId, progress) => transferId === id && records.push(progress));
  assert.equal(await rclone[direction](session.id, places.from, places.to, id, true), id);
  return { id, page, session, places, records, ended: () => lastOf(records) };
}

/**
 * Waits for a record with a final status, but returns the newest one, so a "running" record that
 * came after the end would be noticed.
 */
async function lastOf(records: RcloneProgress[]): Promise<RcloneProgress | undefined> {
  await waitUntil(() => records.some(({ status }) => status !== "running"));
  return records.at(-1);
}

/** Starts a copy that would take an hour, and waits for its first progress. */
async function startSlowCopy(t: TestContext, changes: Partial<ConnectionConfig> = {}) {
  // rclone also reads its options from such variables, and it inherits this process's environment.
  // At 4 KiB per second, 15,000,000 bytes take about 3,660 seconds.
  process.env.RCLONE_BWLIMIT = "4k";
  t.after(() => delete process.env.RCLONE_BWLIMIT);
  const copy = await startCopy(t, "download", changes, { ...FILES, "item/a.bin": randomBytes(15_000_000) });
  await waitUntil(() => copy.records.some(({ transferred }) => transferred > 0));
  return copy;
}

/**
 * Finds this run's rclone processes by the config path among their arguments, so other rclone
 * processes on the machine do not match. Entries of /proc that are not processes cannot be read
 * this way and count as empty.
 */
function rcloneCommandLines(): string[] {
  const read = (pid: string) => {
    try {
      return readFileSync(`/proc/${pid}/cmdline`, "utf8");
    } catch {
      return ""; // No process, or one that has just ended.
    }
  };
  return readdirSync("/proc")
    .map(read)
    .filter((line) => line.includes(configDir));
}

function keyLogin(options: Parameters<typeof server.createKey>[0] = {}): Partial<ConnectionConfig> {
  return { authMethod: "publickey", privateKey: server.createKey(options).privateKey, passphrase: options.passphrase };
}

const { port, knownHosts } = strict;
/**
 * The port and the host keys direct the login to the strict server.
 */
const needsBoth = { port, knownHosts, privateKey: strict.createKey().privateKey };

for (const [direction, name, login] of [
  ["download", "a password", {}],
  ["download", "a password and a key", needsBoth],
  ["upload", "a key", keyLogin()],
  ["download", "a key with a passphrase", keyLogin({ passphrase: "pass phrase" })],
  ["upload", "a PKCS#8 key with a passphrase", keyLogin({ type: "ecdsa", format: "PKCS8", passphrase: "pass phrase" })],
] as const) {
  test(`a folder ${direction} logs in with ${name} and reports what it moved`, async (t) => {
    const { page, places, ended } = await startCopy(t, direction, login);
    assert.equal(await page.zyravik.rclone.isAvailable(), true);
    const { eta: _, ...last } = (await ended()) ?? {};
    // The 300,000 random bytes and the 4 of "text" make 300,004. The empty folder does not count
    // as a file.
    const counts = { transferred: 300_004, totalBytes: 300_004, filesTransferred: 2, filesTotal: 2 };
    assert.deepEqual(last, { ...counts, speed: 0, status: "finished", checking: false });
    await assertCopied(places);
  });
}

const [hostKey] = server.knownHosts;
assert.ok(hostKey);

// The session connects in each of these cases, because it compares only the key's fingerprint.
for (const [name, key, reason] of [
  ["another host key", { keyBase64: server.createKey().publicKey.split(" ")[1] }, /^Failed to .*key mismatch/],
  ["no host key to compare", { keyBase64: undefined }, /需要先通过 SSH 主机指纹验证/],
  [
    "a host key that holds a second line",
    { keyBase64: `${hostKey.keyBase64}\n* ssh-rsa AAAA` },
    /主机密钥记录格式无效/,
  ],
] as const) {
  test(`with ${name} nothing is copied, and one record says why`, async (t) => {
    const { places, records, ended } = await startCopy(t, "upload", { knownHosts: [{ ...hostKey, ...key }] });
    assert.match((await ended())?.error ?? "", reason);
    assert.equal(records.filter(({ status }) => status === "error").length, 1);
    assert.equal(existsSync(places.to), false);
  });
}

test("a server's file that rclone takes for a link leads nowhere", async (t) => {
  const outside = createHome(t);
  // If rclone took the first file for a link, `item/x` would point to `outside`, and `item/x/file`
  // would be written there.
  const files = { "item/x.rclonelink": outside, "item/x/file": "text" };
  const { places, ended } = await startCopy(t, "download", {}, files);
  assert.equal((await ended())?.status, "finished");
  await assertCopied(places);
  assert.deepEqual(readdirSync(outside), []);
});

test("a host on the standard port is written without brackets", () => {
  const entry = { ...hostKey, keyType: "ssh-rsa", keyBase64: "AAAA" };
  assert.equal(
    buildRcloneKnownHosts([22, 2222].map((port) => ({ ...entry, port }))),
    "127.0.0.1 ssh-rsa AAAA\n[127.0.0.1]:2222 ssh-rsa AAAA\n",
  );
});

test("a running copy keeps its secrets private, and its page's cancel leaves neither process nor files", async (t) => {
  const login = keyLogin({ passphrase: "pass phrase" });
  const { id, page, records } = await startSlowCopy(t, { ...login, id: "own-files" });
  const ownFiles = () =>
    readdirSync(configDir)
      .filter((name) => name.includes("ownfiles"))
      .map((name) => join(configDir, name));
  // The mask drops the file type from the mode and leaves the permissions: the owner may read and
  // write, and others may do nothing.
  assert.deepEqual(
    ownFiles().map((file) => statSync(file).mode & 0o777),
    [0o600, 0o600, 0o600],
  );
  const config = readFileSync(ownFiles().find((file) => file.endsWith(".conf")) ?? "", "utf8");
  const [, obscured = ""] = config.match(/^key_file_pass = (.+)$/m) ?? [];
  const [commandLine = assert.fail("rclone does not run")] = rcloneCommandLines();
  // The obscured passphrase can be reversed. It may therefore stand in the private config file,
  // but not in the command line, which other users can usually read.
  assert.ok(![config, commandLine].some((text) => text.includes("pass phrase")) && !commandLine.includes(obscured));

  const stranger = core.openPage(t).zyravik.rclone;
  stranger.cancel(id);
  // A cancel has no answer to wait for. This later request has one, and by then the cancel has
  // been handled too.
  await stranger.isAvailable();
  assert.equal(rcloneManager.activeCount, 1);

  page.zyravik.rclone.cancel(id);
  await waitUntil(() => rcloneCommandLines().length === 0 && ownFiles().length === 0);
  // A cancel is not reported as an end, so the page has received nothing but "running".
  assert.ok(records.every(({ status }) => status === "running"));
});

test("a copy ends with its session, and says so", async (t) => {
  const { page, session, ended } = await startSlowCopy(t);
  await page.zyravik.ssh.disconnect(session.id);
  // `closeSession` aborts with this error, so the copy is reported as failed and not silently
  // dropped like a cancelled one.
  assert.equal((await ended())?.error, "连接已断开");
  await waitUntil(() => rcloneCommandLines().length === 0);
});

test("a copy ends with its window", async (t) => {
  const { page } = await startSlowCopy(t);
  page.bridged.close();
  await waitUntil(() => rcloneCommandLines().length === 0);
});

test("a quit kills an rclone that does not react, and removes the credentials", async (t) => {
  await startSlowCopy(t);
  const children = readFileSync(`/proc/self/task/${process.pid}/children`, "utf8").trim().split(" ");
  const pid = children.find((child) => readFileSync(`/proc/${child}/comm`, "utf8") === "rclone\n");
  // A stopped process does not act on SIGTERM, so only the SIGKILL that `runRclone` sends 3
  // seconds later ends it. The cleanup has to last that long, since `destroy` awaits all runs
  // before it removes the files.
  process.kill(Number(pid), "SIGSTOP");
  await (await import("../../utils/stop-at-quit.ts")).cleanupBeforeQuit();
  assert.deepEqual([rcloneCommandLines(), readdirSync(configDir)], [[], []]);
});
