import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import * as fs from "node:fs";
import path from "node:path/posix";
import { setTimeout as sleep } from "node:timers/promises";
import { type SshServer, USER_ID } from "../ssh-server.ts";
import { waitUntil } from "../wait.ts";
import { FileLedger, recordOf, unlessGone } from "./ledger.ts";

export type Random = (limit: number) => number;

/** Each person has numbers of his own, so that his choices do not depend on who was quicker. */
export function randomOf(seed: string): Random {
  let state = 2166136261;
  for (const letter of seed) state = Math.imul(state ^ letter.charCodeAt(0), 16777619);
  return (limit) => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) % limit;
  };
}

/** What the program has not finished, or could not. */
export const isUnfinished = (name: string): boolean => /^\.zyravik-|\.incomplete\d*$/.test(name);

/** What people call their files and folders, so that they often choose the same. */
export const NAMES = ["report", "site", "photos", "notes.txt", "Makefile", "makefile", "log", "a.txt"];

const COLLEAGUE_ID = 30_033;
const LARGE = 20_000;

const MOUNTS = `
cd "$1" && mkdir -p work/disk work/site/data again small
for disk in work/disk work/site/data; do mount -t tmpfs -o mode=777 disk "$disk"; done
mount -t tmpfs -o mode=777,size=600k small small
mount --rbind work again
mkdir -p work/disk/photos work/site/site work/site/shared small/photos
ln -s site work/current
ln -s ../disk/photos work/site/photos
ln -s notes.txt work/latest
chown -R "$2:$2" .
chown "$3" work/site/shared
`;

/** One tree on a server and one on the local disk, in which several people work, and a service. */
export class SharedTree {
  readonly seed: string;
  readonly ledger: FileLedger;
  /** As the server names it. */
  readonly root: string;
  readonly local: string;
  /** The targets of the downloads that are running. */
  readonly downloads = new Set<string[]>();
  readonly #server: SshServer;
  readonly #random: Random;
  #count = 0;
  #mounted: string[] = [];
  #lookedAt = Number.NEGATIVE_INFINITY;

  static async make(server: SshServer, seed: string, home: string, trash: string): Promise<SharedTree> {
    const tree = new SharedTree(server, seed, home, trash);
    await tree.#mountWithoutCase();
    for (const place of tree.ledger.look()) tree.ledger.wrote(place.path, ...tree.ledger.idsAt(place.path));
    return tree;
  }

  private constructor(server: SshServer, seed: string, home: string, trash: string) {
    this.#server = server;
    this.seed = seed;
    this.#random = randomOf(seed);
    this.root = path.join(server.home, seed);
    this.local = path.join(home, seed);
    fs.mkdirSync(this.root);
    this.#server.runInside(MOUNTS, this.root, `${USER_ID}`, `${COLLEAGUE_ID}`);
    this.#fill();
    this.ledger = new FileLedger([this.at(this.root), this.local, trash], this.#mounts, this.at(`${this.root}/card`));
  }

  /** Where this process finds a path of the server, with what is mounted there. */
  at = (file: string): string => this.#server.at(file);

  short = (file: string): string => file.replace(`${this.root}/`, "").replace(`${this.local}/`, "local:");

  /** Few have the same length, since SFTP tells files by their length and the second in which they were written. */
  newText = (by: string, length = 10 + (this.#count % 97)): { id: string; text: string } => {
    const id = by + String(++this.#count).padStart(8 - by.length, "0");
    return { id, text: recordOf(id, length) };
  };

  /** The folders in a folder as a user finds them, links to folders too. */
  foldersIn(directory: string): string[] {
    const entries = unlessGone(() => fs.readdirSync(this.at(directory), { withFileTypes: true })) ?? [];
    const isFolder = (entry: fs.Dirent) =>
      entry.isDirectory() ||
      (entry.isSymbolicLink() && unlessGone(() => fs.statSync(this.at(`${directory}/${entry.name}`)))?.isDirectory());
    const shown = entries.filter((entry) => !isUnfinished(entry.name) && isFolder(entry));
    return shown.map(({ name }) => `${directory}/${name}`).sort();
  }

  /** Somewhere in the tree. */
  directory(random: Random): string {
    let directory = this.root;
    for (let depth = 0; depth < 5 && (depth === 0 || random(3)); depth++) {
      const folders = this.foldersIn(directory);
      directory = folders[random(folders.length || 1)] ?? directory;
    }
    return directory;
  }

  findProblems(): string[] {
    // The program does not find what it has left behind a link that somebody has taken away.
    const isLink = (file: string) => unlessGone(() => fs.lstatSync(this.at(`${this.root}/${file}`)))?.isSymbolicLink();
    const areLinksInPlace = isLink("work/current") && isLink("work/site/photos");
    return this.ledger.findProblems().filter((problem) => areLinksInPlace || !problem.startsWith("HIDDEN"));
  }

  remove(): void {
    // Some go with the disk that they are mounted in.
    const unmount = 'grep "^$1/" | while read -r place; do umount -l "$place" 2>/dev/null || :; done';
    this.#server.runInside(`cut -d" " -f5 /proc/self/mountinfo | ${unmount}; rm -rf "$1"`, this.root);
    fs.rmSync(this.local, { recursive: true, force: true });
  }

  /** A disk that takes "Makefile" and "makefile" for one name, and knows no second names and no owners. */
  async #mountWithoutCase(): Promise<void> {
    const [card, image] = [`${this.root}/card`, path.join(this.#server.directory, `${this.seed}.image`)];
    fs.mkdirSync(card);
    fs.writeFileSync(image, "");
    fs.truncateSync(image, 8_000_000);
    execFileSync("mkfs.exfat", [image], { stdio: "ignore" });
    const device = execFileSync("losetup", ["--find", "--show", image], { encoding: "utf8" }).trim();
    // The kernel would cache a file once for each way to write its name.
    const uncached = "attr_timeout=0,entry_timeout=0,direct_io";
    const options = `allow_other,uid=${USER_ID},gid=${USER_ID},umask=000,${uncached}`;
    const mount = ["--target", `${this.#server.pid}`, "--mount", "mount.exfat-fuse", "-d", "-o", options, device, card];
    const disk = spawn("setpriv", ["--pdeathsig", "KILL", "nsenter", ...mount], { stdio: "ignore" });
    const failed = once(disk, "exit").then(() => Promise.reject(new Error("The disk without case is not mounted")));
    try {
      await Promise.race([failed, waitUntil(() => this.#mounts().includes(this.at(card)))]);
    } finally {
      failed.catch(() => {}); // It ends with its round.
      execFileSync("losetup", ["--detach", device]); // as soon as it is no longer mounted
      fs.rmSync(image);
    }
  }

  /** Where disks are mounted in the tree, which moves with the folders around. */
  #mounts = (): string[] => {
    if (performance.now() - this.#lookedAt > 20) {
      const table = fs.readFileSync(`/proc/${this.#server.pid}/mountinfo`, "utf8");
      const places = table.split("\n").flatMap((line) => line.split(" ")[4] ?? []);
      this.#mounted = places.filter((place) => place.startsWith(`${this.root}/`)).map(this.at);
      this.#lookedAt = performance.now();
    }
    return this.#mounted;
  };

  #fill(): void {
    const write = (file: string, length?: number) => {
      const owner = file.includes("shared") ? COLLEAGUE_ID : USER_ID;
      fs.writeFileSync(this.at(`${this.root}/${file}`), this.newText("o", length).text);
      fs.chownSync(this.at(`${this.root}/${file}`), owner, USER_ID);
    };
    const directories = ["work", "work/site", "work/site/site", "work/site/shared", "work/site/data", "work/disk"];
    for (const directory of [...directories, "work/disk/photos", "small/photos"]) {
      for (let index = this.#random(4) + 1; index > 0; index--) write(`${directory}/file${index}`);
      write(`${directory}/notes.txt`, this.#random(3) ? undefined : 3000);
    }
    for (const directory of ["work", "work/site", "work/disk"]) write(`${directory}/video`, LARGE);
    write("small/filler", 55_000);
    // Files of a colleague's, which the user may only write to, and a folder that he may only read.
    for (const file of ["work/notes.txt", "small/photos/notes.txt", "work/site/file1"]) {
      fs.chownSync(this.at(`${this.root}/${file}`), COLLEAGUE_ID, USER_ID);
      fs.chmodSync(this.at(`${this.root}/${file}`), 0o664);
    }

    for (const directory of ["in", "out/site/photos", "out/photos"]) {
      fs.mkdirSync(`${this.local}/${directory}`, { recursive: true });
    }
    const sizes = [10, 10, 3000, LARGE];
    for (const file of [
      "notes.txt",
      "a.txt",
      "site/file1",
      "site/notes.txt",
      "site/photos/file1",
      "photos/notes.txt",
    ]) {
      fs.writeFileSync(`${this.local}/out/${file}`, this.newText("m", sizes[this.#random(4)]).text);
    }
  }
}

/** Writes, replaces and renames files of the tree until the signal. It replaces only what it has read. */
export async function runService(tree: SharedTree, signal: AbortSignal): Promise<void> {
  const random = randomOf(`${tree.seed} service`);
  const { ledger } = tree;
  let count = 0;
  while (!signal.aborted) {
    await sleep(random(40));
    const directory = tree.directory(random);
    const wanted = random(6) ? (NAMES[random(NAMES.length)] ?? "") : "video";
    // Through a second way to write its name, an append to a file may miss its end.
    const isWanted = (name: string) => name.toLowerCase() === wanted.toLowerCase();
    const isCaseless = directory.startsWith(`${tree.root}/card`);
    const present = isCaseless && unlessGone(() => fs.readdirSync(tree.at(directory)))?.find(isWanted);
    const name = present || wanted;
    const file = tree.at(`${directory}/${name}`);
    const shown = tree.short(`${directory}/${name}`);
    const fresh = tree.at(`${directory}/new${++count % 4}`);
    const action = random(5);
    try {
      const old = fs.lstatSync(file, { throwIfNoEntry: false });
      if (fs.existsSync(fresh) || (old && !old.isFile())) continue;
      if (!old && action === 0) {
        fs.mkdirSync(file);
        fs.chownSync(file, USER_ID, USER_ID);
        const { id, text } = tree.newText("s");
        fs.writeFileSync(`${file}/notes.txt`, text);
        ledger.wrote(`${file}/notes.txt`, id);
        ledger.note(`service makes ${shown} with ${id}`, `${file}/notes.txt`);
      } else if (!old || action === 0) {
        const { id, text } = tree.newText("s", name === "video" ? LARGE : undefined);
        fs.writeFileSync(fresh, text);
        fs.chownSync(fresh, USER_ID, USER_ID);
        if (old) {
          fs.renameSync(file, `${fresh}.old`);
          ledger.remove(`${fresh}.old`, file);
        }
        // Unlike a rename, a link replaces nothing.
        fs.linkSync(fresh, file);
        fs.rmSync(fresh);
        ledger.wrote(file, id);
        ledger.note(`service ${old ? "replaces" : "writes"} ${shown} with ${id}`, file);
      } else if (action === 1) {
        fs.linkSync(file, fresh);
        if (fs.statSync(file).ino !== fs.statSync(fresh).ino) {
          fs.rmSync(fresh); // Somebody has replaced the file.
          continue;
        }
        fs.rmSync(file);
        ledger.look();
        ledger.note(`service renames ${shown} to ${path.basename(fresh)}`, file, fresh);
      } else if (action === 2 && name === "video") {
        rewriteInPlace(tree, file, shown);
      } else {
        const { id, text } = tree.newText("s");
        const { bavail, bsize } = fs.statfsSync(file);
        if (bavail * bsize < text.length + 2 * bsize) continue; // A disk that becomes full takes only the beginning.
        const open = fs.openSync(file, fs.constants.O_WRONLY | fs.constants.O_APPEND);
        fs.writeSync(open, text);
        // Somebody may have replaced the file since it was opened.
        const isInPlace = unlessGone(() => fs.statSync(file))?.ino === fs.fstatSync(open).ino;
        fs.closeSync(open);
        if (!isInPlace) continue;
        // Nothing keeps what comes right before an overwrite, if the file can have no second name or not be replaced.
        const isRewritten = [file, path.dirname(file)].some((one) => fs.statSync(one).uid !== USER_ID);
        if (isCaseless || isRewritten) {
          await sleep(100);
          if (!ledger.idsAt(file).has(id)) continue;
        }
        ledger.wrote(file, id);
        ledger.note(`service appends ${id} to ${shown}`, file);
      }
    } catch (error) {
      fs.rmSync(fresh, { force: true });
      const expected = ["ENOENT", "EEXIST", "ENOSPC", "ENOTDIR", "EPERM"]; // A card takes no links.
      if (!expected.includes((error as NodeJS.ErrnoException).code ?? "")) throw error;
    }
  }
}

/** As a database or a disk image changes: the length stays. */
function rewriteInPlace({ ledger, newText }: SharedTree, file: string, shown: string): void {
  // Neither SFTP nor every disk tells two changes apart that leave the length and lie less than two seconds apart.
  if (Date.now() - fs.statSync(file).mtimeMs < 2000) return;
  const [old, ...others] = ledger.idsAt(file);
  const { id, text } = newText("s", LARGE);
  if (!old || !fs.readFileSync(file, "latin1").startsWith(recordOf(old, LARGE))) return;
  ledger.give([file], { kept: new Set(others) });
  const open = fs.openSync(file, "r+");
  fs.writeSync(open, text);
  fs.closeSync(open);
  ledger.wrote(file, id);
  ledger.note(`service rewrites ${shown} with ${id}`, file);
}
