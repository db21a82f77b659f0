import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import { after, type TestContext, test } from "node:test";
import { readTree, type Tree, writeTree } from "../../../tests/support/remote-tree.ts";
import { startSshCore } from "../../../tests/support/ssh-core.ts";
import { startSshServer, USER_ID } from "../../../tests/support/ssh-server.ts";
import { waitUntil } from "../../../tests/support/wait.ts";

const core = await startSshCore({ after });
const server = await startSshServer({ after });
const account = `${server.username}@${server.host}:${server.port}`;

/** What an earlier version has recorded when it was interrupted: a folder set aside, and one half replaced. */
const part = (what: string) => `.zyravik-${what}-0f0f0f0f-0f0f-4f0f-8f0f-0f0f0f0f0f0f.part`;
const interrupted = writeTree(server, "interrupted", {
  [`${part("back")}/file`]: "set aside",
  [`${part("delete")}/file`]: "replaced",
  [part("mark")]: "",
  "replaced/file": "new",
});
const at = (name: string) => `${interrupted}/${name}`;
const records = {
  one: { kind: "restore-replaced", paths: { backupPath: at(part("back")), destinationPath: at("back") } },
  two: {
    kind: "delete-replaced",
    paths: { backupPath: at(part("delete")), destinationPath: at("replaced"), mark: part("mark") },
  },
};
const { getStoreDir } = await import("../../utils/data-directory.ts");
fs.writeFileSync(
  `${getStoreDir()}/server-repairs.json`,
  JSON.stringify(Object.fromEntries(Object.entries(records).map(([id, record]) => [id, { ...record, account }]))),
);

(await import("../file-handlers.ts")).registerFileIpcHandlers();
const { copyOnServer, fillAndMerge, moveOnServer, takeSnapshot } = await import("../remote-changes.ts");
const page = core.openPage({ after });
const { sftp } = page.zyravik;
const { id } = await page.connect(server.connection());

let trees = 0;
const plant = (tree: Tree) => writeTree(server, `answers-${++trees}`, tree);

test("what an earlier version has left half done is put right", async () => {
  await waitUntil(() => !fs.readdirSync(interrupted).some((name) => name.startsWith(".zyravik-")));
  const expected = { "back/file": "set aside", "replaced/file": "new", "replaced.old/file": "replaced" };
  assert.deepEqual(readTree(interrupted), expected);
});

test("a change that waits for its turn takes what lay there at the answer, and nothing that came since", async () => {
  for (const action of ["copy", "move"]) {
    const root = plant({
      "new/file": "new",
      "old/file": "old",
      "old/deep/file": "old",
      "elsewhere/older": "a colleague's",
    });
    const seen = await takeSnapshot(id, `${root}/old`);
    fs.renameSync(`${root}/elsewhere/older`, `${root}/old/deep/older`);
    const options = { policy: "replace", seen } as const;
    const notice =
      action === "copy"
        ? await copyOnServer(id, `${root}/new`, `${root}/old`, true, options)
        : await moveOnServer(id, `${root}/new`, `${root}/old`, options);
    await seen.forget();
    assert.match(notice ?? "", /old\.old.*older/);
    const left = action === "copy" ? { "new/file": "new" } : {};
    const kept = { "old.old/deep/older": "a colleague's", "elsewhere/": "" };
    assert.deepEqual(readTree(root), { ...left, "old/file": "new", ...kept });
    assert.ok(!fs.readdirSync(root).some((name) => name.startsWith(".zyravik-")));
  }
});

test("a source that is empty when its turn comes costs the folder in its place nothing", async () => {
  const root = plant({ "usb/": "", "backup/file": "the only one" });
  const notice = await sftp.copy(id, `${root}/usb`, `${root}/backup`, true, "replace");
  assert.match(notice ?? "", /backup\.old/);
  assert.deepEqual(readTree(root), { "usb/": "", "backup/": "", "backup.old/file": "the only one" });
});

/** Puts programs of the test before those of the server. */
function standIn(t: TestContext, programs: Record<string, string>): void {
  const bin = writeTree(server, `bin-${++trees}`, programs);
  for (const name of Object.keys(programs)) fs.chmodSync(`${bin}/${name}`, 0o755);
  const startUp = fs.readFileSync(`${server.home}/.bashrc`);
  fs.appendFileSync(`${server.home}/.bashrc`, `PATH=${bin}:$PATH\n`);
  t.after(() => fs.writeFileSync(`${server.home}/.bashrc`, startUp));
}

test("a copy that is stopped leaves nothing, and the folder in its place stays", async (t) => {
  standIn(t, { cp: '#!/bin/sh\n/bin/cp "$@"; touch ~/copying; exec sleep 600' });
  const root = plant({ "new/file": "new", "old/file": "old" });
  const stop = new AbortController();
  const copying = copyOnServer(id, `${root}/new`, `${root}/old`, true, { policy: "replace", signal: stop.signal });
  await waitUntil(() => fs.existsSync(`${server.home}/copying`));
  stop.abort(new Error("stopped by the user"));
  await assert.rejects(copying, /stopped by the user/);
  await waitUntil(() => fs.readdirSync(root).length === 2);
  assert.deepEqual(readTree(root), { "new/file": "new", "old/file": "old" });
});

test("what comes into a folder while that is being deleted is not deleted with it", async (t) => {
  const pause = "if [ -e ~/pause ]; then touch ~/paused; while [ -e ~/pause ]; do sleep 0.05; done; fi";
  standIn(t, { find: `#!/bin/sh\n${pause}\nexec /usr/bin/find "$@"` });
  const root = plant({ "x/file": "", "wa/file": "moved by a colleague", "site/data/": "" });
  server.runInside('mount -t tmpfs -o mode=777 disk "$1"; echo precious >"$1/records"', `${root}/site/data`);
  const whileListing = async (act: () => Promise<unknown>) => {
    fs.writeFileSync(`${server.home}/pause`, "");
    const deleting = sftp.delete(id, [`${root}/x`], true);
    await waitUntil(() => fs.existsSync(`${server.home}/paused`));
    const acting = act();
    fs.rmSync(`${server.home}/paused`);
    fs.rmSync(`${server.home}/pause`);
    await acting;
    return deleting;
  };

  const byOthers = await whileListing(async () => server.runInside('mv "$1/site" "$1/x"', root));
  assert.match(byOthers.failed[0]?.error ?? "", /挂载了另一个磁盘/);
  assert.equal(fs.readFileSync(server.at(`${root}/x/site/data/records`), "utf8"), "precious\n");
  server.runInside('mv "$1/x/site" "$1"', root);
  const byUs = await whileListing(() => assert.rejects(sftp.rename(id, `${root}/wa`, `${root}/x/wa`)));
  assert.deepEqual(byUs, { succeeded: [`${root}/x`], failed: [] });
  assert.deepEqual(readTree(root), { "wa/file": "moved by a colleague", "site/data/": "" });
});

test("a log that gets 100 lines a second is copied over and deleted", async (t) => {
  const root = plant({ "logs/service.log": "", new: "new" });
  const log = `${root}/logs/service.log`;
  const write = `i=0; while :; do i=$((i + 1)); echo "line $i" >>"${log}"; sleep 0.01; done`;
  const service = spawn("setpriv", [`--reuid=${USER_ID}`, "--clear-groups", "sh", "-c", write], { stdio: "ignore" });
  t.after(() => service.kill());
  await waitUntil(() => fs.statSync(log).size > 0);
  assert.deepEqual(await sftp.delete(id, [log], true), { succeeded: [log], failed: [] });
  service.kill();
  await once(service, "exit");
  const result = await sftp.delete(id, [`${root}/logs`], true);
  assert.deepEqual(result, { succeeded: [`${root}/logs`], failed: [] });
});

const limits = {
  "starts no command": "case $- in *i*) ;; *) exit 1 ;; esac",
  "lets each command hang": "case $- in *i*) ;; *) sleep 600 ;; esac",
  "has no find": "PATH=$HOME/bin",
};
for (const [what, startUp] of Object.entries(limits)) {
  test(`folders are deleted and replaced on a server that ${what}`, async (t) => {
    const limited = await startSshServer(t);
    fs.mkdirSync(`${limited.home}/bin`);
    for (const tool of ["sh", "rm", "sleep"]) fs.symlinkSync(`/bin/${tool}`, `${limited.home}/bin/${tool}`);
    fs.appendFileSync(`${limited.home}/.bashrc`, `${startUp}\n`);
    const { id } = await page.connect(limited.connection());
    const root = writeTree(limited, "root", { "old/file": "old", "new/file": "new", "gone/deep/file": "", gone2: "" });
    const paths = [`${root}/gone`, `${root}/gone2`];
    assert.deepEqual(await sftp.delete(id, paths, true), { succeeded: paths, failed: [] });
    await sftp.rename(id, `${root}/new`, `${root}/old`, "replace");
    assert.deepEqual(readTree(root), { "old/file": "new" });
  });
}

test("files that were unpacked when the link went are put in place with the next session, but not over later ones", async () => {
  const root = plant({
    "target/a": "old",
    "target/b": "old",
    "packed/a": "new",
    "packed/b": "new",
    "packed/deep/c": "new",
  });
  // An archive with "./" dates the folder into which it is unpacked back.
  const unpack = `tar -C "$1/packed" --mtime=2001-01-01 -c . | tar -C "$2" -x`;
  const connection = server.connection();
  const session = await page.connect(connection);
  const merging = fillAndMerge(session.id, `${root}/target`, async (staging) => {
    server.runInside(`${unpack}; chown -R ${USER_ID} "$2"`, root, staging);
    await waitUntil(() => fs.existsSync(`${staging}.old`) && fs.statSync(`${staging}.old`).size > 0);
    await core.sshManager.execWithStatus(session.id, "true"); // The command that lists the target has answered too.
    fs.writeFileSync(`${root}/target/b`, "a colleague's");
    server.dropLinks();
    await waitUntil(() => !core.sshManager.isConnected(session.id));
  });
  await assert.rejects(merging, /重新连接后放入目标目录/);
  await page.connect(connection);
  await waitUntil(() => fs.existsSync(`${root}/target/target.new`));
  assert.deepEqual(readTree(`${root}/target`), {
    a: "new",
    b: "a colleague's",
    "deep/c": "new",
    "target.new/b": "new",
  });
});
