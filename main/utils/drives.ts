import { readFileSync } from "node:fs";
import path from "node:path";
import { coreFailure } from "../../bridge/error-kinds.ts";

/** The pool of threads that carries out file operations for the whole program has many more (`launch.js`). */
const OPERATIONS_AT_ONCE = 4;
const MOUNTS_MAX_AGE_MS = 1000;

/** How long an operation waits while its drive answers nothing. What was written may first have to reach the disk. */
export const PATIENCE_MS = { read: 60_000, write: 300_000 };
export type Access = keyof typeof PATIENCE_MS;

/** A disk, a stick or a network share. However slow it is, it takes only a few threads from everybody else. */
class Drive {
  #running = 0;
  readonly #waiting = new Set<() => void>();
  #answeredAt = 0;
  /** Until it answers again, whoever asks is refused at once. */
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
      const restMs = this.#answeredAt + PATIENCE_MS[access] - performance.now();
      if (restMs > 0) timer = setTimeout(check, restMs);
      else giveUp();
    };
    let timer = setTimeout(check, PATIENCE_MS[access]);
    this.#waiting.add(start);
    if (this.#isSilent) giveUp();
    else this.#startNext();
    return promise;
  }

  #startNext(): void {
    for (const start of this.#waiting) {
      if (this.#running >= OPERATIONS_AT_ONCE) return;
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

/** Found without a look at the drive itself. One that is mounted anew has another name. */
function nameOfDrive(file: string): string {
  if (process.platform !== "linux") return /^\/Volumes\/[^/]+/.exec(file)?.[0] ?? path.parse(file).root;
  if (performance.now() - mountsReadAt > MOUNTS_MAX_AGE_MS) {
    mounts = readMounts();
    mountsReadAt = performance.now();
  }
  return mounts.find(({ folder }) => `${file}/`.startsWith(folder))?.id ?? "";
}

/** The innermost first, and of those in the same place the latest. */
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
