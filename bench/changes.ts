/**
 * What people do with files on a server, from the key or click that begins it until the window says that it is done,
 * beside the plain command in the server's shell in the same run: near, and with 0.3 s there and back.
 *
 * `node bench/changes.ts copy far 150` measures only what matches all words.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { startApplication } from "../tests/support/browser.ts";
import { startDelayRelay } from "../tests/support/delay-relay.ts";
import { startSshServer } from "../tests/support/ssh-server.ts";
import { sshOptions } from "./transfer-programs.ts";
import { connect, ends, report, scope } from "./workbench.ts";

/**
 * Serves both as the relay's delay, 0.3 × 1000 / 2 = 150 ms each way, and as the unit of the far
 * goal, so a change here moves both together.
 */
const ROUND_TRIP_S = 0.3;
/**
 * On the far line the application may take this many round trips longer than the command: 10 × 0.3
 * = 3 s.
 */
const MAX_ROUND_TRIPS = 10;
/** By their number. */
const FILE_SIZES = { 1: 130_000, 150: 130_000, 9000: 1000 };

/**
 * One kind of change, done twice: `command` runs in one folder over ssh, `begin` works the window
 * in a twin of it. Both must leave the same names behind, because `compare` checks the two trees
 * against each other.
 */
interface Change {
  name: string;
  /** Run in a folder that holds `from` with the files and an empty `to`. */
  command: string;
  /** Run there before, as root. */
  prepare?: string;
  /** Whether each of the files lies in a folder of its own. */
  isInFolders?: boolean;
  /** Does in the window what comes before the change. The function returned does the last step. */
  begin(folder: string, count: number): Promise<() => Promise<unknown>>;
}

const CHANGES: Change[] = [
  { name: "copy", command: "cp -R from/* to", begin: (...args) => takeAndPaste("Control+c", ...args) },
  {
    name: "paste over",
    prepare: "cp -a from/* to",
    command: "cp -R from/* to",
    // `takeAndReplace` waits until `to` lists as many entries as `from`, so `prepare` has to fill
    // `to` beforehand.
    begin: (...args) => takeAndReplace("Control+c", ...args),
  },
  { name: "move", command: "mv from/* to", begin: (...args) => takeAndPaste("Control+x", ...args) },
  {
    name: "move to another disk",
    prepare: "mount -t tmpfs -o mode=777 disk to",
    command: "mv from/* to",
    // The mount makes `to` a file system of its own, so `mv` cannot just rename and has to copy
    // and then delete. Root mounts it, hence mode 777 to let the login user write there.
    begin: (...args) => takeAndPaste("Control+x", ...args),
  },
  {
    name: "move folders to another disk",
    isInFolders: true,
    prepare: "mount -t tmpfs -o mode=777 disk to",
    command: "mv from/* to",
    // The count is that of the folders here: `from/file-0` is a folder that holds a single `file`.
    begin: (...args) => takeAndPaste("Control+x", ...args),
  },
  {
    name: "move over files on another disk",
    prepare: "mount -t tmpfs -o mode=777 disk to; cp -a from/* to",
    command: "mv from/* to",
    // The mount has to come before the copy, or it would hide the files already put into `to`.
    begin: (...args) => takeAndReplace("Control+x", ...args),
  },
  {
    name: "delete",
    command: "rm -r from/*",
    // The dialog is already open when this returns, so only the confirmed deletion is timed.
    async begin(folder, count) {
      await selectFiles(folder, count);
      await page.keyboard.press("Delete");
      return clickLater("确定");
    },
  },
  {
    name: "permissions",
    command: "chmod 600 from/*",
    async begin(folder, count) {
      await selectFiles(folder, count);
      return changeMode("600");
    },
  },
  {
    name: "permissions of a folder",
    command: "chmod -R 750 from",
    // `compare` has already opened the parent folder, so the row is there to click. The checkbox
    // is set while the dialog waits, and the returned function only presses its button.
    async begin(folder) {
      await row(`${folder}/from`).click();
      const apply = await changeMode("750");
      await page.getByRole("dialog").getByRole("checkbox").last().click();
      return apply;
    },
  },
  {
    name: "rename, in a folder of",
    command: "mv from/file-0 from/renamed",
    // One file is renamed whatever the count is; the count only sets how long the list around it
    // is. The new name is typed in beforehand, which leaves Enter as the timed step.
    async begin(folder, count) {
      await openFolder(`${folder}/from`, count);
      await row(`${folder}/from/file-0`).click();
      await page.keyboard.press("F2");
      await page.locator("input:focus").fill("renamed");
      return () => page.keyboard.press("Enter");
    },
  },
  {
    name: "duplicate a folder of",
    command: "cp -R from from_副本",
    // The command has to use the very name that the window gives to the copy, or the listings of
    // the two folders would differ.
    begin: (folder) => chooseFor(`${folder}/from`, "创建副本"),
  },
  { name: "pack", command: "tar czf from.tar.gz from", begin: (folder) => chooseFor(`${folder}/from`, "创建压缩") },
  {
    name: "unpack",
    prepare: "tar czf packed.tar.gz from",
    command: "tar xzf packed.tar.gz --one-top-level",
    // The archive is a third entry beside `from` and `to`, which `compare` allows for when it
    // opens the folder. `--one-top-level` makes tar unpack into a folder named after the archive.
    async begin(folder) {
      await row(`${folder}/packed.tar.gz`).press("Enter");
      return clickLater("解压");
    },
  },
];

/**
 * Never reset, so each folder gets a path not used before in this run: ours-1, theirs-2, then
 * ours-3, theirs-4.
 */
let folderCount = 0;
const words = process.argv.slice(2);
const server = await startSshServer(scope);
/**
 * Uses the server's own port even for the far line, so the plain command never passes through the
 * relay.
 */
const login = [...sshOptions({ keyFile: server.createKey().path }), "-p", `${server.port}`, `tester@${server.host}`];
const relay = await startDelayRelay(scope, { port: server.port, delayMs: (ROUND_TRIP_S * 1000) / 2 });
const page = await (await startApplication(scope)).mainPage();
const row = (path: string) => page.locator(`.file-table [data-path="${path}"]`);

try {
  await page.getByText("新建连接").first().waitFor();
  for (const [line, port] of [
    ["near", server.port],
    ["far", relay.port],
  ] as const) {
    // The relay listens on another port than the server, so the known host entries are copied with
    // the port that this line connects to.
    const knownHosts = server.knownHosts.map((known) => ({ ...known, port }));
    const connection = server.connection({ name: line, port, knownHosts });
    await page.evaluate((saved) => window.zyravik.store.saveConnection(saved), connection);
    await connect(page, line);
    for (const change of CHANGES) {
      for (const [count, size] of Object.entries(FILE_SIZES)) {
        const name = `${line}: ${change.name} ${count} file${count === "1" ? "" : "s"}`;
        // Without words everything runs. Words match anywhere in the name: "150" picks one size,
        // but "1" picks both "1 file" and "150 files".
        if (words.every((word) => name.includes(word))) await compare(name, line, change, Number(count), size);
      }
    }
  }
} finally {
  for (const end of ends) await end();
}
process.exit();

/**
 * Builds two equal folders, runs the command in one and then the window's change in the other, and
 * reports the time of both. They run in turn so that neither slows the other.
 */
async function compare(name: string, line: string, change: Change, count: number, size: number): Promise<void> {
  const folders = ["ours", "theirs"].map((whose) => join(server.home, `${whose}-${++folderCount}`));
  const [ours = "", theirs = ""] = folders;
  for (const folder of folders) {
    mkdirSync(`${folder}/from`, { recursive: true });
    mkdirSync(`${folder}/to`);
    for (let index = 0; index < count; index++) {
      const file = `${folder}/from/file-${index}`;
      if (change.isInFolders) mkdirSync(file);
      // Random bytes hardly compress, so packing has to handle about the full size.
      writeFileSync(change.isInFolders ? `${file}/file` : file, randomBytes(size));
    }
    // Comes before `prepare`, which runs as root: `cp -a` keeps owners, so its copies belong to
    // the same user as the originals.
    server.ownByUser(folder);
    if (change.prepare) server.runInside(`cd "$1"; ${change.prepare}`, folder);
  }
  const theirSeconds = secondsOf(change.command, theirs);
  // The number of entries to wait for: `from` and `to`, and for "unpack" the archive too.
  await openFolder(ours, change.name === "unpack" ? 3 : 2);
  const finish = await change.begin(ours, count);
  // Started before the last step and not awaited yet, so that the page has noted the old notices
  // before a new one can appear.
  const told = page.evaluate(nextOutcome);
  const startedAt = performance.now();
  await finish();
  const outcome = await told;
  const seconds = (performance.now() - startedAt) / 1000;
  assert.match(outcome.className, /success/, outcome.text);
  assert.deepEqual(contentOf(ours), contentOf(theirs));

  // If the command takes 2 s, the goal is 1.5 × 2 + 0.5 = 3.5 s near and 2 + 10 × 0.3 = 5 s far.
  const goal = line === "near" ? 1.5 * theirSeconds + 0.5 : theirSeconds + MAX_ROUND_TRIPS * ROUND_TRIP_S;
  const [program] = change.command.split(" ");
  report(
    name,
    `${seconds.toFixed(2)} s (${program}: ${theirSeconds.toFixed(2)} s)`,
    `${goal.toFixed(2)} s or less${seconds > goal ? ", missed" : ""}`,
  );
  // A mounted `to` has to be released before `rm` can remove its folder. Where nothing is mounted
  // `umount` fails, which `|| :` ignores.
  for (const folder of folders) server.runInside('umount --lazy "$1/to" 2>/dev/null || :; rm -r "$1"', folder);
}

/** How long a command takes in the server's shell, without the login. */
function secondsOf(command: string, folder: string): number {
  // The server's clock is read around the command, in nanoseconds: 1,500,000,000 becomes 1.5 s.
  // The command must print nothing to standard output, or the result is not a number.
  const script = `cd ${folder}; from=$(date +%s%N); ${command}; echo $(($(date +%s%N) - from))`;
  return Number(execFileSync("ssh", [...login, script], { encoding: "utf8" })) / 1e9;
}

/**
 * Paths are relative to the folder and sorted, so that two folders with different names can give
 * equal lists.
 */
function contentOf(folder: string): string[] {
  return `${server.runInside('cd "$1"; find . | sort', folder)}`.split("\n");
}

/** In the page: the next notice that tells how something has ended. */
function nextOutcome(): Promise<{ className: string; text: string }> {
  // Looked up afresh at each call. This function runs in the page, so it can use nothing from this
  // module.
  const outcomes = () => [...document.querySelectorAll(".notice:has(.notice__time-left)")];
  // A notice of the previous change may still be on show and must not be taken for the new one.
  const old = new Set(outcomes());
  return new Promise((resolve) => {
    const look = () => {
      const notice = outcomes().find((one) => !old.has(one));
      if (notice) resolve({ className: notice.className, text: notice.textContent });
      else requestAnimationFrame(look);
    };
    look();
  });
}

async function openFolder(path: string, count: number): Promise<void> {
  await page.locator(".path-box__blank:visible").click();
  await page.locator("input:focus").fill(path);
  await page.keyboard.press("Enter");
  // The row count includes the head, so 150 files give 151. The path prefix keeps rows of the
  // folder shown before from matching.
  if (count === 0) await page.getByText("此目录为空").waitFor();
  else
    await page
      .locator(`.file-table[aria-rowcount="${count + 1}"] [data-path^="${path}/"]`)
      .first()
      .waitFor();
}

async function selectFiles(folder: string, count: number): Promise<void> {
  await openFolder(`${folder}/from`, count);
  await page.locator(".file-table [data-path]").first().click();
  await page.keyboard.press("Control+a");
}

/**
 * Leaves the window in `to` with the list focused, so that the returned key press is all that is
 * left to time.
 */
async function takeAndPaste(key: string, folder: string, count: number, countInTarget = 0) {
  await selectFiles(folder, count);
  await page.keyboard.press(key);
  await openFolder(`${folder}/to`, countInTarget);
  await page.locator(".file-list__area").focus();
  return () => page.keyboard.press("Control+v");
}

async function takeAndReplace(key: string, folder: string, count: number) {
  const paste = await takeAndPaste(key, folder, count, count);
  // This paste meets files of the same names and brings up the question about conflicts. The
  // answer is set to hold for all of them, and the returned click on the button is what gets
  // timed.
  await paste();
  await page.getByLabel("应用于所有冲突").click();
  return clickLater("覆盖");
}

/**
 * The click gives the row the focus, which `choose` relies on for its menu.
 */
async function chooseFor(path: string, label: string) {
  await row(path).click();
  return choose(label);
}

/** Opens the menu of the row that has the focus. */
async function choose(label: string) {
  await page.keyboard.press("Shift+F10");
  const item = page.getByRole("menuitem").filter({ hasText: label });
  await item.waitFor();
  return () => item.click();
}

async function changeMode(mode: string) {
  // The outer call clicks the menu item at once, since opening the dialog is not part of the timed
  // step.
  await (await choose("修改权限"))();
  await page.locator("input:focus").fill(mode);
  return clickLater("应用");
}

/**
 * Waits for the button now, so that the returned click does not include the time the dialog takes
 * to appear.
 */
async function clickLater(name: string) {
  const button = page.getByRole("dialog").getByRole("button", { name });
  await button.waitFor();
  return () => button.click();
}
