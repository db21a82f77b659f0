import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import fs from "node:fs";
import { after, test } from "node:test";
import { HOSTILE_NAME, readTree, type Tree, writeTree } from "../../tests/support/remote-tree.ts";
import { startSshCore } from "../../tests/support/ssh-core.ts";
import { startSshServer } from "../../tests/support/ssh-server.ts";
import { waitUntil } from "../../tests/support/wait.ts";

const core = await startSshCore({ after });
const { sessionUnavailableError } = await import("../ssh/lost-session.ts");
(await import("./document-handlers.ts")).registerDocumentIpcHandlers();
const server = await startSshServer({ after });
fs.appendFileSync(`${server.home}/.bashrc`, "PATH=~/bin:$PATH\n");
const page = core.openPage({ after });
const { id } = await page.connect(server.connection({ encoding: "latin1" }));
const { sftp } = page.zyravik;

let trees = 0;
const plant = (tree: Tree) => writeTree(server, `tree-${++trees}`, tree);
const sh = (cwd: string, script: string) => execFileSync("sh", ["-ec", script], { cwd, stdio: "pipe" });
function attributesOf(path: string) {
  const { mode, uid, gid, mtimeMs } = fs.lstatSync(path);
  return { mode: (mode & 0o7777).toString(8), uid, gid, mtimeMs };
}
async function open(path: string, sessionId = id) {
  let { version, ...document } = await sftp.readDocument(sessionId, path);
  const save = async (changes: Partial<typeof document>) => {
    version = await sftp.writeDocument(sessionId, path, { ...document, ...changes, expectedVersion: version });
  };
  return { ...document, save, overwrite: () => sftp.writeDocument(sessionId, path, document) };
}

test("a saved file keeps its owner, mode, byte order mark and line ends, save after save", async () => {
  const root = plant({ [HOSTILE_NAME]: "\uFEFFport=1\r\n名=a\r\n" });
  const file = `${root}/${HOSTILE_NAME}`;
  fs.chmodSync(file, 0o4750);
  const { mtimeMs: _, ...before } = attributesOf(file);
  const document = await open(file, (await page.connect(server.connection({ username: "root" }))).id);
  await document.save({ content: "port=2\n名=a\n" });
  await document.save({ content: "port=3\n名=a\n" });
  assert.deepEqual(readTree(root), { [HOSTILE_NAME]: "\uFEFFport=3\r\n名=a\r\n" });
  assert.partialDeepStrictEqual(attributesOf(file), before);

  await sftp.writeFile(id, `${root}/new`, "文");
  assert.equal(await sftp.readFile(id, `${root}/new`), "文");
  fs.writeFileSync(`${root}/new`, Buffer.of(0xe9));
  assert.equal((await open(`${root}/new`)).content, "é", "the connection's encoding is the hint");
});

test("a long text arrives whole and is saved whole, in whichever encoding", async () => {
  const root = plant({ file: "" });
  const text = `.${"中文\r\n".repeat(200_000)}`;
  for (const encoding of ["GBK", "UTF-16LE", "UTF-8"] as const) {
    const { version, ...document } = await sftp.readDocument(id, `${root}/file`, "gbk");
    const changed = { ...document, content: `${text}${encoding}`, lineEnding: "CRLF" as const, encoding };
    await sftp.writeDocument(id, `${root}/file`, { ...changed, expectedVersion: version });
    const bytes = fs.readFileSync(`${root}/file`);
    assert.ok(new TextDecoder(encoding).decode(bytes) === changed.content, encoding);
    if (encoding !== "UTF-16LE") {
      assert.ok((await sftp.readDocument(id, `${root}/file`, "gbk")).content === changed.content, encoding);
    }
  }
});

test("a saved file admits whom its access control list names, and not its group, whatever the server's tools", async () => {
  const root = plant({ file: "old" });
  sh(root, "chmod 600 file; setfacl -m u:daemon:r file; setfattr -n user.origin -v here file");
  const show = (tool: string) => String(sh(root, `${tool} file`));
  const [list, attributes] = [show("getfacl"), show("getfattr -d")];
  const document = await open(`${root}/file`);
  // Without any of these tools, the file itself is written.
  for (const missing of [[], ["cp", "setfacl"], ["cp"]]) {
    for (const tool of missing) {
      const refusal = `#!/bin/sh\n[ "$1" = "\${1#--}" ] || exit 1\nexec /bin/${tool} "$@"\n`;
      fs.writeFileSync(`${server.home}/bin/${tool}`, refusal, { mode: 0o755 });
    }
    await document.save({ content: `without ${missing}` });
    for (const tool of missing) fs.rmSync(`${server.home}/bin/${tool}`);
    assert.deepEqual(readTree(root), { file: `without ${missing}` });
    assert.equal(show("getfacl"), list, `without ${missing}`);
    if (missing.length !== 1) assert.equal(show("getfattr -d"), attributes);
  }
});

test("a file that was deleted is created again for those only who could read it", async () => {
  const root = plant({ file: "secret" });
  fs.chmodSync(`${root}/file`, 0o600);
  const { version, ...document } = await sftp.readDocument(id, `${root}/file`);
  fs.rmSync(`${root}/file`);
  const created = await sftp.writeDocument(id, `${root}/file`, { ...document, mode: version.mode });
  assert.deepEqual([attributesOf(`${root}/file`).mode, created.mode], ["600", 0o600]);
});

test("a file that was opened through links is saved where they lead, and they stay", async () => {
  // The outer link counts ".." from the folder behind the inner one.
  const tree = { "all/shop": "old", "sites/enabled/shop": "-> ../../all/shop", current: "-> sites/enabled" };
  const root = plant(tree);
  const document = await open(`${root}/current/shop`);
  await document.save({ content: "new" });
  await document.save({ content: "newer" });
  assert.deepEqual(readTree(root), { ...tree, "all/shop": "newer" });
});

test("a refused save leaves the server as it was", async () => {
  for (const [name, meanwhile, reason] of [
    ["file", "touch -r file stamp; printf new >file; touch -r stamp file; rm stamp", /已发生变化/],
    ["file", "touch -d 2001-01-01 file", /已发生变化/],
    ["file", "rm file", /已被删除/],
    ["damaged", "", /无法解码的字节/],
  ] as const) {
    const root = plant({ file: "old" });
    fs.writeFileSync(`${root}/damaged`, Buffer.of(0xef, 0xbb, 0xbf, 0xff));
    const document = await open(`${root}/${name}`);
    sh(root, meanwhile);
    const [before, { mtimeMs }] = [readTree(root), attributesOf(root)];
    await assert.rejects(document.save({ content: `${document.content} mine` }), reason);
    if (name === "damaged") {
      await assert.rejects(document.overwrite(), reason);
      assert.equal(attributesOf(root).mtimeMs, mtimeMs, "the text was sent in vain");
    }
    assert.deepEqual(readTree(root), before);
  }
});

test("of two windows that save a file at the same moment one is refused, even if the texts are equally long", async () => {
  const other = await page.connect(server.connection());
  for (let count = 0; count < 10; count++) {
    const root = plant({ file: "old" });
    const documents = [await open(`${root}/file`), await open(`${root}/file`, other.id)];
    const saves = documents.map((document, index) => document.save({ content: `text ${index}` }));
    const outcomes = await Promise.allSettled(saves);
    const saved = outcomes.flatMap(({ status }, index) => (status === "fulfilled" ? `text ${index}` : []));
    assert.deepEqual(saved, [fs.readFileSync(`${root}/file`, "utf8")]);
  }
});

test("a file that the user may write is saved, whoever owns it and its directory", async () => {
  for (const [name, rights] of Object.entries({
    "another's file": "chown root:20022 file; chmod 664 file",
    "another group": "chown 20022:33 file",
    "another's directory": "chown root:root . file; chmod 666 file; chmod 755 .",
  })) {
    const root = plant({ file: "old text", other: "" });
    const document = await open(`${root}/file`);
    sh(root, rights);
    const { mtimeMs: _, ...before } = attributesOf(`${root}/file`);
    await document.save({ content: "new" });
    await document.save({ content: "newer text" });
    assert.deepEqual(readTree(root), { file: "newer text", other: "" }, name);
    assert.partialDeepStrictEqual(attributesOf(`${root}/file`), before);
  }
  const root = plant({ file: "old" });
  sh(root, "chown root file");
  await assert.rejects(sftp.writeFile(id, `${root}/file`, "new"), { kind: "permission-denied" });
  assert.deepEqual(readTree(root), { file: "old" });
  assert.ok(!fs.readdirSync(server.home).some((name) => name.startsWith(".zyravik-")));
});

test("16 MiB open and are saved, one byte more is neither, and a pipe is not opened", async () => {
  const root = plant({ file: "a".repeat(2 ** 24) });
  const document = await open(`${root}/file`);
  await document.save({ content: `b${document.content.slice(1)}` });
  await assert.rejects(document.save({ content: `é${document.content.slice(1)}` }), /最多保存 16 MB/);
  sh(root, "printf a >>file; mkfifo pipe");
  await assert.rejects(open(`${root}/file`), /最多打开 16 MB/);
  await assert.rejects(open(`${root}/pipe`), /不是普通文件/);
});

const PACKED = { "same.txt": "new", "folder/added": "added", ".hidden": "dot", "current/file": "unpacked" };

// A replacement for unrar that unpacks tar files. It fails without the option that overwrites existing files, and exits
// with 1 if it has a warning or skips a file.
const unrar = `#!/bin/sh
[ "$1" = lb ] && { tar -tf "$2"; exit; }
[ "$1 $2" = "x -o+" ] || exit 7
tar -xf "$3" -C "$4" --exclude="*skipped*"
! tar -tf "$3" | grep -q -e skipped -e warning
`;
writeTree(server, "bin", { unrar });
fs.chmodSync(`${server.home}/bin/unrar`, 0o755);

test("every format is unpacked into a new directory, whatever its name", async () => {
  const source = plant(PACKED);
  for (const [suffix, pack] of Object.entries({
    "TAR.GZ": "tar -czf",
    tbz2: "tar -cjf",
    "tar.xz": "tar -cJf",
    tzst: "tar --zstd -cf",
    tar: "tar -cf",
    zip: "zip -qr",
    "7z": "7z a",
    rar: "tar -cf",
  })) {
    const root = plant({});
    const [archive, target] = [`${root}/${HOSTILE_NAME}.${suffix}`, `${root}/-it's $(touch hacked) 文`];
    sh(source, `${pack} ${root}/a.${suffix} .`);
    fs.renameSync(`${root}/a.${suffix}`, archive);
    await sftp.extractArchive(id, archive, target, { overwrite: false });
    assert.deepEqual(readTree(target), PACKED, suffix);
    assert.equal(fs.readdirSync(root).length, 2);
  }
  assert.ok(!fs.existsSync(`${server.home}/hacked`));
});

test("an archive whose name reads as a pattern is not taken for its neighbour", async () => {
  for (const [name, neighbour, pack] of [
    ["a[1].zip", "a1.zip", "zip -qr"],
    ["a?.7z", "a1.7z", "7z a"],
  ]) {
    const root = plant({});
    sh(plant({ mine: "" }), `${pack} ${root}/${neighbour} .; mv ${root}/${neighbour} '${root}/${name}'`);
    sh(plant({ other: "" }), `${pack} ${root}/${neighbour} .`);
    await sftp.extractArchive(id, `${root}/${name}`, `${root}/out`, { overwrite: false });
    assert.deepEqual(readTree(`${root}/out`), { mine: "" }, name);
  }
});

test("a zip file with backslashes is unpacked into folders, and one with a skipped file is refused", async () => {
  const root = plant({});
  // Some Windows programs write names with backslashes. Here, they replace the underscores in the finished archive.
  sh(plant({ "A_ONE.TXT": "1", "A_TWO.TXT": "2" }), `zip -qk '${root}/a[1].zip' *`);
  const zip = fs.readFileSync(`${root}/a[1].zip`, "latin1");
  fs.writeFileSync(`${root}/a[1].zip`, zip.replaceAll("_", "\\"), "latin1");
  await sftp.extractArchive(id, `${root}/a[1].zip`, `${root}/out`, { overwrite: false });
  assert.deepEqual(readTree(`${root}/out`), { "A/ONE.TXT": "1", "A/TWO.TXT": "2" });

  // Some versions of unzip skip a file and exit with code 1, as they do after a mere warning.
  const skipping = '#!/bin/sh\n[ "$1" != -Z1 ] || exec /usr/bin/unzip "$@"\n/usr/bin/unzip "$@" -x "*TWO*"; exit 1';
  fs.writeFileSync(`${server.home}/bin/unzip`, skipping, { mode: 0o755 });
  await assert.rejects(sftp.extractArchive(id, `${root}/a[1].zip`, `${root}/new`, { overwrite: false }), /backslashes/);
  fs.rmSync(`${server.home}/bin/unzip`);
  assert.deepEqual(fs.readdirSync(root), ["a[1].zip", "out"]);
});

test("a rar file with a mere warning is unpacked, and one with a skipped file is refused", async () => {
  const root = plant({});
  for (const name of ["warning", "skipped"]) sh(plant({ [name]: "", b: "" }), `tar -cf ${root}/${name}.rar *`);
  await sftp.extractArchive(id, `${root}/warning.rar`, `${root}/out`, { overwrite: false });
  assert.deepEqual(readTree(`${root}/out`), { warning: "", b: "" });
  await assert.rejects(sftp.extractArchive(id, `${root}/skipped.rar`, `${root}/new`, { overwrite: false }));
  assert.deepEqual(fs.readdirSync(root), ["out", "skipped.rar", "warning.rar"]);
});

for (const isParentWritable of [true, false]) {
  test(`only what the archive holds changes in a directory${isParentWritable ? "" : " with a locked parent"}`, async () => {
    const root = plant({
      "site/same.txt": "old",
      "site/folder/private": "secret",
      "site/.hidden": "-> ../outside/file",
      "site/current": "-> ../outside",
      "outside/file": "untouched",
    });
    sh(plant(PACKED), `printf gbk >"$(printf '\\326\\320')"; zip -qr ${root}/a.zip .`);
    const kept = ["site", "site/folder", "site/folder/private", "outside", "outside/file"];
    sh(root, `chown root site/folder/private; chmod go= ${kept.join(" ")}; touch -d 2001-01-01 ${kept.join(" ")}`);
    if (!isParentWritable) fs.chmodSync(root, 0o555);
    const attributes = () => kept.map((name) => ({ ...attributesOf(`${root}/${name}`), mtimeMs: undefined }));
    const before = attributes();

    await sftp.extractArchive(id, `${root}/a.zip`, `${root}/site/`, { overwrite: true, permissions: "555" });
    assert.deepEqual(attributes(), before);
    sh(`${root}/site`, `rm "$(printf '\\326\\320')"`);
    assert.deepEqual(readTree(`${root}/site`), { ...PACKED, "folder/private": "secret" });
    assert.deepEqual(readTree(`${root}/outside`), { file: "untouched" });
    for (const name of ["current", "folder/added"]) assert.equal(attributesOf(`${root}/site/${name}`).mode, "555");
    assert.deepEqual(fs.readdirSync(root).sort(), ["a.zip", "outside", "site"]);
  });
}

test("with a mode for files, unpacked directories can still be entered", async () => {
  const root = plant({});
  sh(plant({ "folder/deep/file": "x" }), `tar -czf ${root}/a.tgz .`);
  await sftp.extractArchive(id, `${root}/a.tgz`, `${root}/out`, { overwrite: false, permissions: "640" });
  const modes = ["", "/folder/deep", "/folder/deep/file"].map((name) => attributesOf(`${root}/out${name}`).mode);
  assert.deepEqual(modes, ["750", "750", "640"]);
});

test("a refused or failed extraction leaves everything as it was", async () => {
  const root = plant({
    "site/same.txt": "old",
    "clash/same.txt/inside": "",
    "locked/same.txt": "old",
    "locked/folder/": "",
    link: "-> site",
  });
  const pack = `head -c 200000 /dev/urandom >zz; tar -czf ${root}/a.tgz .hidden *; cd ${root}`;
  sh(plant(PACKED), `${pack}; head -c 100000 a.tgz >cut.tgz; chmod 555 locked/folder`);
  const before = readTree(root);
  for (const [archive, target, overwrite, reason] of [
    ["cut.tgz", "site", true, /EOF|unexpected end/],
    ["cut.tgz", "new", true, /EOF|unexpected end/],
    ["a.gz", "new", true, /不支持的压缩格式/],
    ["a.tgz", "site", false, /未启用覆盖/],
    ["a.tgz", "link/", true, /不是目录/],
    ["a.tgz", "../".repeat(20), true, /根目录/],
    ["a.tgz", "clash", true, /拒绝用文件替换目录目标: .*same.txt/],
    ["a.tgz", "locked", true, /没有权限写入目录: .*folder/],
  ] as const) {
    await assert.rejects(sftp.extractArchive(id, `${root}/${archive}`, `${root}/${target}`, { overwrite }), reason);
    assert.deepEqual(readTree(root), before, target);
  }

  const unrar = `${server.home}/bin/unrar`;
  fs.renameSync(unrar, `${unrar}-away`);
  fs.copyFileSync(`${root}/a.tgz`, `${root}/a.rar`);
  const extraction = sftp.extractArchive(id, `${root}/a.rar`, `${root}/new`, { overwrite: true });
  await assert.rejects(extraction, /没有解压所需的程序: unrar$/);
  fs.renameSync(`${unrar}-away`, unrar);
});

test("after a save whose answer was lost, the next one is not refused", async (t) => {
  const root = plant({ file: "old", moved: "old" });
  // The tab has moved during the save, so the page that has it now knows only the old version.
  const [before, after] = [await open(`${root}/moved`), await open(`${root}/moved`)];
  await before.save({ content: "mine" });
  await after.save({ content: "mine" });
  assert.equal(readTree(root).moved, "mine");

  const connection = server.connection();
  const session = await page.connect(connection);
  const document = await open(`${root}/file`, session.id);
  const { sftpAtomicReplace } = core.sshManager;
  t.after(() => Object.assign(core.sshManager, { sftpAtomicReplace }));
  core.sshManager.sftpAtomicReplace = async (...request) => {
    core.sshManager.sftpAtomicReplace = sftpAtomicReplace;
    await sftpAtomicReplace(...request);
    server.dropLinks();
    await waitUntil(() => !core.sshManager.isConnected(session.id));
    throw sessionUnavailableError("lost");
  };
  await assert.rejects(document.save({ content: "mine" }), { kind: "session-unavailable" });
  await page.zyravik.ssh.reconnect(session.id, connection);
  await session.waitForEvent("connected", 2);
  await document.save({ content: "mine, and more" });
  fs.writeFileSync(`${root}/file`, "mine");
  await assert.rejects(document.save({ content: "mine again" }), /已发生变化/);
});
