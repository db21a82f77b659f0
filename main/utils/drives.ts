import { readFileSync } from "node:fs";
import path from "node:path";
import { coreFailure } from "../../bridge/error-kinds.ts";

/** The maximum for each drive. The thread pool, which all drives share, is much larger (see `launch.js`). */
const MAX_RUNNING_OPERATIONS = 4;
const MOUNTS_MAX_AGE_MS = 1000;

/**
 * How long an operation may wait while its drive completes none. A write may have to wait for earlier ones to reach the
 * disk.
 */
export const DRIVE_TIMEOUT_MS = { read: 60_000, write: 300_000 };
export type Access = keyof typeof DRIVE_TIMEOUT_MS;

/** A disk, a USB stick or a network share. It never occupies more than a few threads, however slow it is. */
class Drive {
  #running = 0;
  readonly #waiting = new Set<() => void>();
  #answeredAt = 0;
  /** Whether an operation has timed out, and none has completed since. New operations then fail immediately. */
  #isSilent = false;

  run<Result>(file: string, access: Access, operation: () => Promise<Result>): Promise<Result> {
    const { promise, resolve, reject } = Promise.withResolvers<Result>();
    const start = () => {
      this.#running += 1;
      operation().finally(finish).then(resolve, reject);
    };
    const finish = () => {
      clearTimeout(timer);
      this.#running -= 1;
      this.#answeredAt = performance.now();
      this.#isSilent = false;
      this.#startNext();
    };
    const giveUp = () => {
      clearTimeout(timer);
      this.#isSilent = true;
      this.#waiting.delete(start);
      reject(coreFailure("本机磁盘没有响应: {}", { values: [file], kind: "timeout" }));
    };
    const check = () => {
      const restMs = this.#answeredAt + DRIVE_TIMEOUT_MS[access] - performance.now();
      if (restMs > 0) timer = setTimeout(check, restMs);
      else giveUp();
    };
    let timer = setTimeout(check, DRIVE_TIMEOUT_MS[access]);
    this.#waiting.add(start);
    if (this.#isSilent) giveUp();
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

export function driveOf(file: string): Drive {
  const name = nameOfDrive(path.resolve(file));
  const drive = drives.get(name) ?? new Drive();
  drives.set(name, drive);
  return drive;
}

let mounts: { id: string; folder: string }[] = [];
let mountsReadAt = Number.NEGATIVE_INFINITY;

/**
 * Identifies the drive that contains the file, without accessing it. A drive that is mounted again gets another name.
 */
function nameOfDrive(file: string): string {
  if (process.platform !== "linux") return /^\/Volumes\/[^/]+/.exec(file)?.[0] ?? path.parse(file).root;
  if (performance.now() - mountsReadAt > MOUNTS_MAX_AGE_MS) {
    mounts = readMounts();
    mountsReadAt = performance.now();
  }
  return mounts.find(({ folder }) => `${file}/`.startsWith(folder))?.id ?? "";
}

/** Returns the innermost mounts first, and of several mounts in the same place the latest one first. */
function readMounts() {
  const lines = readFileSync("/proc/self/mountinfo", "utf8").trimEnd().split("\n").reverse();
  return lines
    .map((line) => {
      const [id = "", , , , escaped = ""] = line.split(" ");
      const folder = escaped.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(Number.parseInt(code, 8)));
      return { id, folder: folder === "/" ? folder : `${folder}/` };
    })
    .sort((one, other) => other.folder.length - one.folder.length);
}
