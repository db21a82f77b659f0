import { dirname } from "node:path/posix";
import type { InputAttributes, SFTPWrapper, Stats } from "ssh2";
import { coreFailure } from "../../../bridge/error-kinds.ts";
import type { FileVersion } from "../../../bridge/records/transfers.ts";
import { waitAtMost } from "../../utils/time-limit.ts";
import type { SftpAttrs } from "../protocol.ts";
import { toAttrs } from "../sftp-attrs.ts";
import { call } from "./call.ts";
import { SFTP_FAILURE } from "./error-text.ts";
import type { Lane } from "./sftp-lanes.ts";
import { clientOf, isErlang, isSftpOpen, ssh2 } from "./ssh2-internals.ts";
import { assertNotRewritten, sourceChanged } from "./transfers/source-changed.ts";

const { READ, WRITE, CREAT, TRUNC } = ssh2.utils.sftp.OPEN_MODE;
const CREATION_TIMEOUT_MS = 3000;

/** A file on the server. It is opened on every lane that moves a part of it. */
export class RemoteFile {
  readonly #path: string;
  readonly #firstMode: number;
  readonly #laterMode: number;
  readonly #attributes: InputAttributes;
  readonly #handles = new Map<SFTPWrapper, Promise<Buffer>>();
  readonly #openings: Promise<Buffer>[] = [];

  private constructor(path: string, firstMode: number, laterMode: number, attributes: InputAttributes = {}) {
    this.#attributes = attributes;
    this.#path = path;
    this.#firstMode = firstMode;
    this.#laterMode = laterMode;
  }

  static toRead(path: string): RemoteFile {
    return new RemoteFile(path, READ, READ);
  }

  /** Creates the file, or empties an existing one unless `keepsContent` is set. */
  static toWrite(path: string, { keepsContent, mode }: { keepsContent?: boolean; mode?: number } = {}): RemoteFile {
    const creation = WRITE | CREAT;
    return new RemoteFile(path, creation | (keepsContent ? 0 : TRUNC), creation, mode === undefined ? {} : { mode });
  }

  on({ sftp }: Pick<Lane, "sftp">): Promise<Buffer> {
    let handle = this.#handles.get(sftp);
    if (!handle) {
      handle = this.#open(sftp);
      this.#handles.set(sftp, handle);
    }
    return handle;
  }

  /** Does not need to be awaited, because the server works through the requests of a lane in order. */
  close(): void {
    for (const [sftp, handle] of this.#handles) {
      // The file was never open, or the lane has ended.
      handle.then((open) => sftp.close(open, () => {})).catch(() => {});
    }
    this.#handles.clear();
  }

  /**
   * Fails if the file is not what it was before the transfer. It may have grown, and this returns whether it has, but not
   * with `hasListedSize`.
   */
  async assertUnchanged({ hasListedSize, ...source }: FileVersion & { hasListedSize?: boolean }): Promise<boolean> {
    let hasGrown = false;
    for (const file of await this.#describeHandles()) {
      if (hasListedSize && file.size !== source.size) throw sourceChanged("The remote file has another size by now");
      hasGrown = assertNotRewritten(source, file) || hasGrown;
    }
    return hasGrown;
  }

  /**
   * Fails if the file was replaced by another one while it was being opened, because then the lanes would read parts of
   * both.
   *
   * SFTP has no way to identify a file, so the sizes and modification times are compared. They also change while
   * somebody appends to the file. But as long as it is one file, no value from the first look is higher than any value
   * from the second.
   */
  async assertOneFile(): Promise<void> {
    if (this.#handles.size < 2) return;
    const seen = await this.#describeHandles();
    if (isNoNewer(seen, seen) || isNoNewer(seen, await this.#describeHandles())) return;
    throw coreFailure("远程文件在下载期间被替换", { kind: "changed" });
  }

  async #describeHandles(): Promise<Stats[]> {
    const ofLanes = Array.from(this.#handles, async ([sftp, opening]) => {
      const handle = await opening;
      return isSftpOpen(sftp) ? call<Stats>((done) => sftp.fstat(handle, done)).catch(() => undefined) : undefined;
    });
    return (await Promise.all(ofLanes)).filter((attributes) => attributes !== undefined);
  }

  /**
   * Sets the modification time, closes the file and waits for the answers, because a network drive reports a full disk
   * only when a file is closed. Earlier writes may still be unanswered, but no further ones may follow.
   *
   * Each lane does this after its own writes. The last one therefore does it after all writes, so the time that it sets
   * stays.
   */
  async finish(mtime = 0, { isLookedAt = false } = {}): Promise<SftpAttrs | undefined> {
    const lanes = Array.from(this.#handles, async ([sftp, opening]) => {
      const handle = await opening;
      if (!isSftpOpen(sftp)) return undefined;
      // The answer does not matter, because the core checks the time afterwards.
      if (mtime > 0) sftp.futimes(handle, Date.now() / 1000, mtime, () => {});
      const look = isLookedAt ? call<Stats>((done) => sftp.fstat(handle, done)).catch(() => undefined) : undefined;
      await call((done) => sftp.close(handle, done)).catch((error) => {
        // Without a status, the lane has ended, and that closes the file.
        if (typeof error.code === "number") throw error;
      });
      return look;
    });
    this.#handles.clear();
    const looks = (await Promise.all(lanes)).filter((stats) => stats !== undefined);
    const [first] = looks;
    // Some lanes may have looked before the last write of another. The complete file has the largest size and, as its
    // time was set last, the earliest time.
    const size = Math.max(...looks.map((stats) => stats.size));
    const earliest = Math.min(...looks.map((stats) => stats.mtime));
    return first && toAttrs({ ...first, size, mtime: earliest });
  }

  /**
   * Resolves when no open request can create the file any more. If it were removed earlier, a request on another lane
   * might create it again. Waits only for a short time, so that a server that does not answer does not hold up a
   * cancelled transfer.
   */
  async creationSettled(): Promise<void> {
    await waitAtMost(CREATION_TIMEOUT_MS, Promise.allSettled(this.#openings));
  }

  async #open(sftp: SFTPWrapper): Promise<Buffer> {
    let mode = this.#openings.length === 0 ? this.#firstMode : this.#laterMode;
    if (!(mode & TRUNC) && isErlang(clientOf(sftp))) mode |= READ; // It empties a file that is opened only for writing.
    const opening = call<Buffer>((done) => sftp.open(this.#path, mode, this.#attributes, done));
    this.#openings.push(opening);
    // The first request may empty the file, so nothing may be written to it before that is done.
    const [handle] = await Promise.all([opening, this.#openings[0]]);
    return handle;
  }
}

const isNoNewer = (earlier: Stats[], later: Stats[]): boolean =>
  (["size", "mtime"] as const).every(
    (key) => Math.max(...earlier.map((file) => file[key])) <= Math.min(...later.map((file) => file[key])),
  );

/** Never fails, as some servers ignore or refuse this. To know the file's time, ask for its attributes afterwards. */
export async function setModificationTime(sftp: SFTPWrapper, path: string, mtime: number): Promise<void> {
  if (mtime > 0) await call((done) => sftp.utimes(path, Date.now() / 1000, mtime, done)).catch(() => {});
}

/**
 * Throws the error of a failed write, or a clearer one if the disk is full: SFTP has no status for that, so servers
 * just report "Failure". A write contains at most `maxLength` bytes.
 */
export async function explainWriteFailure(
  sftp: SFTPWrapper,
  path: string,
  maxLength: number,
  cause: { code?: number },
): Promise<never> {
  if (cause.code !== SFTP_FAILURE) throw cause;
  const disk = await call<{ f_bavail: number; f_frsize: number }>((done) =>
    sftp.ext_openssh_statvfs(dirname(path), done as never),
  ).catch(() => undefined); // Not every server supports this request.
  throw disk && disk.f_bavail * disk.f_frsize < maxLength
    ? coreFailure("服务器磁盘空间不足", { kind: "disk-full", cause })
    : cause;
}
