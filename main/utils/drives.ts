import { readFileSync } from "node:fs";
import { readlink } from "node:fs/promises";
import path from "node:path";
import { coreFailure } from "../../bridge/error-kinds.ts";

/** The maximum for each drive. The thread pool, which all drives share, is much larger (see `launch.js`). */
const MAX_RUNNING_OPERATIONS = 4;
const MOUNTS_MAX_AGE_MS = 1000;
/** Systems give up a path with more of them. */
const MAX_LINKS = 40;

/**
 * How long an operation may wait while its drive completes none. A write may have to wait for earlier ones to reach the
 * disk.
 */
export const DRIVE_TIMEOUT_MS = { read: 60_000, write: 300_000 };
export type Access = keyof typeof DRIVE_TIMEOUT_MS;

/** A disk, a USB stick or a network share. It never occupies more than a few threads, however slow it is. */
export class Drive {
  #running = 0;
  readonly #waiting = new Set<() => void>();
  #answerCount = 0;
  /** What has timed out while no operation has completed since. New operations of that kind then fail immediately. */
  readonly #timedOut = new Set<Access>();

  run<Result>(file: string, access: Access, operation: () => Promise<Result>): Promise<Result> {
    const { promise, resolve, reject } = Promise.withResolvers<Result>();
    const start = () => {
      this.#running += 1;
      operation().finally(finish).then(resolve, reject);
    };
    const finish = () => {
      clearTimeout(timer);
      this.#running -= 1;
      this.#answerCount += 1;
      this.#timedOut.clear();
      this.#startNext();
    };
    const giveUp = () => {
      clearTimeout(timer);
      this.#timedOut.add(access);
      // A drive that was silent for so long has kept reads waiting too long as well.
      if (access === "write") this.#timedOut.add("read");
      this.#waiting.delete(start);
      reject(coreFailure("本机磁盘没有响应: {}", { values: [file], kind: "timeout" }));
    };
    // The time is counted in two halves: on some systems timers go on while the computer sleeps, and end when it wakes
    // up, before any operation has been able to complete.
    let answerCount = this.#answerCount;
    let silentHalves = 0;
    const check = () => {
      silentHalves = this.#answerCount === answerCount ? silentHalves + 1 : 0;
      answerCount = this.#answerCount;
      if (silentHalves < 2) timer = setTimeout(check, DRIVE_TIMEOUT_MS[access] / 2);
      else giveUp();
    };
    let timer = setTimeout(check, DRIVE_TIMEOUT_MS[access] / 2);
    this.#waiting.add(start);
    if (this.#timedOut.has(access)) giveUp();
    else this.#startNext();
    return promise;
  }

  #startNext(): void {
    for (const start of this.#waiting) {
      if (this.#running >= MAX_RUNNING_OPERATIONS) return;
      this.#waiting.delete(start);
      start();
    }
  }
}

const drives = new Map<string, Drive>();

/** Returns the drive that contains the file, also if links lead there. */
export async function driveOf(file: string): Promise<Drive> {
  const whole = path.resolve(file);
  return driveAt(path.join(await followLinks(path.dirname(whole)), path.basename(whole)));
}

/** Whether a disk is mounted at the folder, which may also be a part of the disk around it. */
export async function isMountPoint(folder: string): Promise<boolean> {
  const place = path.join(await followLinks(path.dirname(folder)), path.basename(folder));
  return mountOf(place).folder === asFolder(place);
}

function driveAt(place: string): Drive {
  const { id } = mountOf(place);
  const drive = drives.get(id) ?? new Drive();
  drives.set(id, drive);
  return drive;
}

interface Mount {
  id: string;
  /** Ends with a separator. */
  folder: string;
}

let mounts: Mount[] = [];
let mountsReadAt = Number.NEGATIVE_INFINITY;

const MAX_KNOWN_FOLDERS = 10_000;
/** The real paths of folders. After a link is changed, its files count for the drive that it led to before. */
const realFolders = new Map<string, string>();

const asFolder = (place: string) => (place.endsWith(path.sep) ? place : place + path.sep);

/**
 * Finds the mount that contains a real path, without accessing the drive. One that is mounted again gets another id.
 */
function mountOf(place: string): Mount {
  if (performance.now() - mountsReadAt > MOUNTS_MAX_AGE_MS) {
    if (process.platform === "linux") mounts = readMounts();
    mountsReadAt = performance.now();
  }
  const known = mounts.find(({ folder }) => asFolder(place).startsWith(folder));
  const folder = /^\/Volumes\/[^/]+\//.exec(asFolder(place))?.[0] ?? path.parse(place).root;
  return known ?? { id: folder, folder };
}

/** Asks each drive on the way only for the links that lie on it. */
async function followLinks(folder: string, linksLeft = MAX_LINKS): Promise<string> {
  // The system lists mounts by their real paths.
  if (mountOf(folder).folder === asFolder(folder)) return folder;
  const known = realFolders.get(folder);
  if (known) return known;
  const place = path.join(await followLinks(path.dirname(folder), linksLeft), path.basename(folder));
  const target = await driveAt(place)
    .run(place, "read", () => readlink(place))
    .catch(() => undefined); // It is no link, or missing.
  const isFollowed = target !== undefined && linksLeft > 0;
  const real = isFollowed ? await followLinks(path.resolve(path.dirname(place), target), linksLeft - 1) : place;
  if (realFolders.size >= MAX_KNOWN_FOLDERS) realFolders.clear();
  realFolders.set(folder, real);
  return real;
}

/** Returns the innermost mounts first, and of several mounts in the same place the latest one first. */
function readMounts(): Mount[] {
  const lines = readFileSync("/proc/self/mountinfo", "utf8").trimEnd().split("\n").reverse();
  return lines
    .map((line) => {
      const [id = "", , , , escaped = ""] = line.split(" ");
      const folder = escaped.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(Number.parseInt(code, 8)));
      return { id, folder: asFolder(folder) };
    })
    .sort((one, other) => other.folder.length - one.folder.length);
}
