import assert from "node:assert/strict";
import { chmodSync, readFileSync, statSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import path from "node:path";
import { after, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { kindOf } from "../../bridge/error-kinds.ts";
import { startSshCore } from "../../tests/support/ssh-core.ts";
import { type Scope, startSshServer } from "../../tests/support/ssh-server.ts";
import { waitUntil } from "../../tests/support/wait.ts";

const core = await startSshCore({ after });
const { sshManager } = core;

async function openSession(t: Scope) {
  const server = await startSshServer(t);
  const { id } = await core.openPage(t).connect(server.connection());
  return { id, server, home: (name: string) => path.join(server.home, name) };
}

test("a file that replaces another takes over its mode, and never a folder or a link", async (t) => {
  const { id, server, home } = await openSession(t);
  writeFileSync(home("script"), "old");
  chmodSync(home("script"), 0o750);
  symlinkSync("script", home("link"));
  server.ownByUser(server.home);

  await sshManager.sftpWriteFile(id, home("staged"), "新的内容");
  await sshManager.prepareRemoteAtomicReplace(id, home("staged"), home("script"));
  await sshManager.sftpAtomicReplace(id, home("staged"), `${server.home}/../home/script`);
  assert.equal(readFileSync(home("script"), "utf8"), "新的内容");
  assert.equal(statSync(home("script")).mode & 0o7777, 0o750);
  assert.equal(await sshManager.sftpReadFile(id, home("script")), "新的内容");

  await sshManager.prepareRemoteAtomicReplace(id, home("script"), home("missing"));
  await assert.rejects(sshManager.prepareRemoteAtomicReplace(id, home("script"), server.home), /远程目录/);
  await assert.rejects(sshManager.prepareRemoteAtomicReplace(id, home("script"), home("link")), /远程符号链接/);
  await assert.rejects(sshManager.sftpReadFile(id, home("missing")), { code: 2 });
});

test("a failure is known by its kind, whatever its text says", async (t) => {
  const { id, home } = await openSession(t);
  writeFileSync(home("No such file"), "", { mode: 0 });
  const failures = [
    ["not-found", () => sshManager.sftpStat(id, home("missing"))],
    ["permission-denied", () => sshManager.sftpReadFile(id, home("No such file"))],
    ["timeout", () => sshManager.exec(id, "sleep 60", 50)],
    ["session-unavailable", () => sshManager.exec("gone", "true")],
    [undefined, () => sshManager.exec(id, "printf 'SSH not found' >&2; false")],
  ] as const;
  for (const [kind, attempt] of failures) {
    const error = await attempt().then(
      () => assert.fail(`no ${kind}`),
      (failure) => failure,
    );
    assert.equal(kindOf(new Error("wrapped", { cause: error })), kind);
  }
});

test("a command gives its exit code and both outputs to whoever asks for them", async (t) => {
  const { id } = await openSession(t);
  const result = await sshManager.execWithStatus(id, "echo out; echo err >&2; exit 3");
  assert.deepEqual(result, { code: 3, output: "out\n", stderr: "err\n" });
  assert.equal(await sshManager.exec(id, "echo out; exit 3"), "out\n");
});

test("a part of a file comes as fast as its reader takes it, until he has enough", async (t) => {
  const { id, home } = await openSession(t);
  writeFileSync(home("big"), "0123456789");
  truncateSync(home("big"), 300 * 1024 * 1024);
  const read = async (start: number, end: number) => {
    const pieces: Uint8Array[] = [];
    const consumer = { onData: (bytes: Uint8Array) => pieces.push(bytes) > 0, waitForDrain: async () => {} };
    await sshManager.sftpReadRange(id, home("big"), start, end, consumer);
    return Buffer.concat(pieces);
  };
  assert.equal(String(await read(3, 5)), "345");
  assert.equal(String(await read(0, 0)), "0");
  assert.equal((await read(1, 20_000_000)).length, 20_000_000);
  for (const [start, end] of [
    [5, 4],
    [-1, 2],
    [1.5, 3],
  ] as const)
    await assert.rejects(read(start, end), /Invalid SFTP/);

  const failing = {
    onData: () => {
      throw new Error("The reader has failed");
    },
    waitForDrain: async () => {},
  };
  await assert.rejects(sshManager.sftpReadRange(id, home("big"), 0, 10, failing), /The reader has failed/);

  let received = 0;
  const [drained, enough] = [Promise.withResolvers<void>(), new AbortController()];
  const onData = ({ length }: Uint8Array) => {
    received += length;
    return false;
  };
  const reading = sshManager.sftpReadRange(id, home("big"), 0, 300_000_000, {
    onData,
    waitForDrain: () => drained.promise,
    signal: enough.signal,
  });
  await waitUntil(() => received > 0);
  await sleep(300);
  const taken = received;
  assert.ok(taken < 20_000_000, `${taken} bytes came to a reader who had asked to wait`);
  drained.resolve();
  await waitUntil(() => received > taken);
  enough.abort();
  await assert.rejects(reading, { name: "AbortError" });
});

test("a listing comes in batches, and ends when nobody wants it any more", async (t) => {
  const { id, home } = await openSession(t);
  await sshManager.exec(id, "mkdir many && cd many && seq -f 'file %g' 1 3000 | xargs -d '\\n' touch");
  const names = new Set<string>();
  await sshManager.sftpListStream(id, home("many"), "stream", (entries) => {
    for (const { filename } of entries) names.add(filename);
    throw new Error("A failing reader is none of the listing's business");
  });
  assert.equal([...names].filter((name) => name.startsWith("file ")).length, 3000);
  await assert.rejects(
    sshManager.sftpListStream(id, home("nowhere"), "other", () => {}),
    { code: 2 },
  );
});
