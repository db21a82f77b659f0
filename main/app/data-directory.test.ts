/*
 * Runs the choice of the data directory, and the take-over of older data, against throwaway
 * folders. Three tests build an installation and run the store code in a child process, so that
 * each run decides anew in a controlled environment. The last test loads the module into its own
 * process and answers its message boxes itself. Within a test, the steps share one folder and
 * build on what the previous ones left there, so their order matters.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { type TestContext, test } from "node:test";

const root = path.resolve(import.meta.dirname, "../..");

function createFolder(t: TestContext): string {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), "zyravik-place-"));
  t.after(() => fs.rmSync(folder, { recursive: true }));
  return folder;
}

/** Creates an installation out of links: the program in its directory, and the application in a directory below. */
function install(t: TestContext) {
  const home = createFolder(t);
  const program = path.join(home, "program");
  const tmp = path.join(home, "tmp");
  fs.mkdirSync(path.join(program, "app"), { recursive: true });
  fs.mkdirSync(tmp);
  fs.writeFileSync(path.join(program, "zyravik"), "");
  for (const name of ["bridge", "desktop", "main", "node_modules", "package.json"]) {
    fs.symlinkSync(path.join(root, name), path.join(program, "app", name));
  }
  // Each call is one start of the application: it picks a directory, looks for a previous one and
  // saves a setting. Paths come back relative to the home folder.
  const runStores = ({ isWriteProtected = false } = {}) => {
    const load = (file: string) => `await import(${JSON.stringify(path.join(program, "app/main", file))})`;
    const code = `
      const { createNamedStore, getStoreDir, prepareStoreDir } = ${load("utils/data-directory.ts")};
      const { findPreviousStoreDirWithData } = ${load("app/previous-data-directory.ts")};
      const previous = findPreviousStoreDirWithData(prepareStoreDir());
      await createNamedStore("settings").change((settings) => Object.assign(settings, { saved: true }));
      console.log([getStoreDir(), previous].join("\\n"));`;
    // Home and temporary directory both lie in the test's folder, so every fallback can be checked
    // and is deleted with it. The last variable names a directory that no expected result
    // contains: an installation must not follow it.
    const env = { PATH: process.env.PATH, HOME: home, TMPDIR: tmp, ZYRAVIK_DEV_STORE_DIR: path.join(home, "ignored") };
    // Without the two flags for links, Node.js would resolve them, and the modules would run from
    // the repository instead of `program/app`.
    const flags = ["--preserve-symlinks", "--preserve-symlinks-main", "--input-type=module", "-e", code];
    // `$0` is the program's directory and `$@` the Node.js command. The read-only mount exists in
    // a mount namespace of its own, so it ends with the child and the folder can still be deleted.
    const protect = 'mount --bind "$0" "$0" && mount -o remount,ro,bind "$0" && exec "$@"';
    const command = [process.execPath, ...flags];
    const protectedCommand = ["unshare", "--mount", "sh", "-c", protect, program, ...command];
    const [file = "", ...args] = isWriteProtected ? protectedCommand : command;
    const { stdout, stderr } = spawnSync(file, args, { encoding: "utf8", env });
    // The exit code is not looked at, so a failure of the child shows here, by what it prints.
    assert.equal(stderr, "");
    // Without a previous directory the output is the path and an empty line. Trimming removes that
    // line, so `previous` is undefined.
    const [directory = "", previous] = stdout.trim().split("\n");
    const decisions = path.join(tmp, "zyravik-store-dir.log");
    return {
      directory: path.relative(home, directory),
      previous: previous && path.relative(home, previous),
      decisions: fs.existsSync(decisions) ? fs.readFileSync(decisions, "utf8") : "",
    };
  };
  // A file in the way makes the creation of the folder fail even for root, whom permissions would
  // not stop.
  const block = (place: string) => {
    fs.mkdirSync(path.dirname(path.join(home, place)), { recursive: true });
    fs.writeFileSync(path.join(home, place), "a file where a folder should be");
  };
  return { home, runStores, block };
}

test("an installation keeps its data beside the program, or in the next place that takes files", (t) => {
  const { home, runStores, block } = install(t);
  assert.deepEqual(runStores(), { directory: "program/data", previous: undefined, decisions: "" });
  assert.equal(fs.statSync(path.join(home, "program/data")).mode & 0o777, 0o700);

  // The run above has created this folder, and a file cannot be written in its place before it is
  // gone.
  fs.rmSync(path.join(home, "program/data"), { recursive: true });
  block("program/data");
  const inUserData = runStores();
  assert.equal(inUserData.directory, ".config/Zyravik/data");
  assert.match(inUserData.decisions, /^\[.+Z\] storeDir=.+\/\.config\/Zyravik\/data source=userdata-fallback\n$/);

  fs.rmSync(path.join(home, ".config"), { recursive: true });
  block(".config");
  assert.equal(runStores().directory, "tmp/Zyravik/data");
  // Giving a folder to another user takes root's rights, so this test has to run as root.
  fs.chownSync(path.join(home, "tmp/Zyravik"), 20_012, 20_012);
  assert.equal(runStores().directory, "tmp/Zyravik-0/data", "the other one is another user's");
});

test("the data of a write-protected installation is offered to a computer that has none", (t) => {
  const { runStores } = install(t);
  // This run can still write, and leaves the data that the protected one then finds.
  runStores();
  const { directory, previous } = runStores({ isWriteProtected: true });
  assert.deepEqual([directory, previous], [".config/Zyravik/data", "program/data"]);
});

test("a damaged file stays where it is and moves nothing to another directory", (t) => {
  const { home, runStores } = install(t);
  fs.mkdirSync(path.join(home, "program/data"));
  fs.writeFileSync(path.join(home, "program/data/settings.json"), "{ half a fi");
  assert.equal(runStores().directory, "program/data");
  const kept = fs.readdirSync(path.join(home, "program/data")).filter((name) => name.includes("damaged"));
  assert.equal(fs.readFileSync(path.join(home, "program/data", kept[0] ?? ""), "utf8"), "{ half a fi");
});

test("the configuration of a previous directory is offered once, and copied without overwriting", async (t) => {
  const home = createFolder(t);
  const [current, previous] = [path.join(home, "current"), path.join(home, "previous")];
  // Set before the import below, which is dynamic for this reason: a static one would be evaluated
  // before this line.
  process.env.ZYRAVIK_DEV_STORE_DIR = current;
  const { offerPreviousConfiguration, storeDirMarkerPath, hasExistingConnections } = await import(
    "./previous-data-directory.ts"
  );
  const boxes: { message: string; detail?: string }[] = [];
  // The index of the button that the faked box reports: 0 accepts the copy, 1 declines it.
  let answer = 0;
  const start = async () => {
    boxes.length = 0;
    await offerPreviousConfiguration({
      async showMessageBox(box) {
        boxes.push(box);
        return answer;
      },
    });
    return boxes.map(({ message }) => message);
  };
  // Makes the marker name another directory, as if the last start had used that one. A start
  // writes the current directory back, so this is needed before each new offer.
  const moveFrom = (dir: string) => fs.writeFileSync(storeDirMarkerPath(), JSON.stringify({ dir, at: 1 }));

  assert.deepEqual(await start(), [], "a new installation has nothing to offer");
  assert.equal(JSON.parse(fs.readFileSync(storeDirMarkerPath(), "utf8")).dir, current);

  fs.mkdirSync(previous);
  // Of these five, three are copied: `keystore.json` already exists in the current directory, and
  // `other.json` is neither copied nor listed as skipped.
  for (const name of ["connections.json", "Settings.json", "credential-vault.json", "keystore.json", "other.json"]) {
    fs.writeFileSync(path.join(previous, name), `{"from":"${name}"}`);
  }
  fs.writeFileSync(path.join(current, "keystore.json"), "own");
  answer = 1;
  moveFrom(previous);
  assert.equal((await start()).length, 1);
  assert.deepEqual(await start(), [], "the answer holds for the next start");
  // Declining copies nothing: only the file from above and the marker are there.
  assert.deepEqual(fs.readdirSync(current).sort(), ["keystore.json", "store-dir-marker.json"]);

  answer = 0;
  moveFrom(previous);
  assert.equal((await start())[1], "已复制 3 个配置文件");
  assert.match(boxes[1]?.detail ?? "", /\n已跳过（当前位置已有同名文件，未覆盖）：\nkeystore\.json$/);
  assert.equal(fs.readFileSync(path.join(current, "keystore.json"), "utf8"), "own");
  assert.equal(
    fs.readFileSync(path.join(current, "credential-vault.json"), "utf8"),
    '{"from":"credential-vault.json"}',
  );
  moveFrom(previous);
  assert.deepEqual(await start(), [], "a directory with connections is in use");

  const vault = () => fs.readFileSync(path.join(current, "credential-vault.json"), "utf8");
  for (const [secret, opens] of [
    ["portable:v1:a.b.c", "own"],
    ["", '{"from":"credential-vault.json"}'],
  ] as const) {
    // With connections in place nothing would be offered. The call throws if the file is missing,
    // so the second round also proves that the first one copied it again.
    fs.rmSync(path.join(current, "connections.json"));
    fs.writeFileSync(path.join(current, "credential-vault.json"), "own");
    fs.writeFileSync(path.join(current, "keystore.json"), secret);
    moveFrom(previous);
    await start();
    assert.equal(vault(), opens, "only a vault that protects nothing makes way for the one that opens the copies");
  }
  // Only one of the two rounds replaces the vault, so there is one such file.
  assert.equal(fs.readdirSync(current).filter((name) => name.startsWith("credential-vault.replaced-")).length, 1);

  // Folders without connections do not count, but content of an unknown shape does, such as `{
  // other: 1 }`.
  for (const [content, hasConnections] of [
    [{ connections: {}, connection_folders: [{}] }, false],
    [{ connections: { a: {} } }, true],
    [{ servers: [], connections: [{}] }, true],
    [[{}], true],
    [{ other: 1 }, true],
    [null, false],
  ] as const) {
    fs.writeFileSync(path.join(current, "connections.json"), JSON.stringify(content));
    assert.equal(hasExistingConnections(current), hasConnections, JSON.stringify(content));
  }
});
