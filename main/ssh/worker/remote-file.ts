import { dirname } from "node:path/posix";
import type { InputAttributes, SFTPWrapper, Stats } from "ssh2";
import { coreFailure } from "../../../bridge/error-kinds.ts";
import { waitAtMost } from "../../utils/time-limit.ts";
import type { SftpAttrs } from "../protocol.ts";
import { toAttrs } from "../sftp-attrs.ts";
import { call } from "./call.ts";
import { SFTP_FAILURE } from "./error-text.ts";
import type { Lane } from "./sftp-lanes.ts";
import { isSftpOpen, ssh2 } from "./ssh2-internals.ts";
import { sourceChanged } from "./transfers/source-changed.ts";

const { READ, WRITE, CREAT, TRUNC } = ssh2.utils.sftp.OPEN_MODE;
const CREATION_TIMEOUT_MS = 3000;

/** A file on the server, open on every lane that moves a part of it. */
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

  /** Makes the file, and empties one that is there unless its content is kept. */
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

  /** Nobody needs to wait for this: the server works through the requests of a lane in their order. */
  close(): void {
    for (const [sftp, handle] of this.#handles) {
      handle.then((open) => sftp.close(open, () => {})).catch(() => {}); // It was never open, or its lane has ended.
    }
    this.#handles.clear();
  }

  async assertLength(expected: number): Promise<void> {
    const [file] = await this.#describeHandles();
    if (file && file.size !== expected) throw sourceChanged("The remote file has another size by now");
  }

  /**
   * Fails when another file has taken the name between two of the openings: the lanes would read parts of both. The
   * protocol tells no two files apart but by what it says of them, and that changes while somebody writes to a file. Of
   * one file, though, nothing that was seen first is newer than anything that is seen later.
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
   * Sets the time, closes the file and waits for that: a network drive reports a full disk only then. Nothing may be
   * written after this is called, but the writes before it need not be answered.
   *
   * Each lane does this after its own writes, so the last one does it after all of them, and that time stays.
   */
  async finish(mtime = 0, { isLookedAt = false } = {}): Promise<SftpAttrs | undefined> {
    const lanes = Array.from(this.#handles, async ([sftp, opening]) => {
      const handle = await opening;
      if (!isSftpOpen(sftp)) return undefined;
      // The core checks whether it was set.
      if (mtime > 0) sftp.futimes(handle, Date.now() / 1000, mtime, () => {});
      const look = isLookedAt ? call<Stats>((done) => sftp.fstat(handle, done)).catch(() => undefined) : undefined;
      await call((done) => sftp.close(handle, done)).catch((error) => {
        if (typeof error.code === "number") throw error; // Without a status the lane has ended, which closes the file.
      });
      return look;
    });
    this.#handles.clear();
    const looks = (await Promise.all(lanes)).filter((stats) => stats !== undefined);
    const [first] = looks;
    // Those of the other lanes may have been taken before the last write.
    const size = Math.max(...looks.map((stats) => stats.size));
    const earliest = Math.min(...looks.map((stats) => stats.mtime));
    return first && toAttrs({ ...first, size, mtime: earliest });
  }

  /**
   * Whoever removes the file before this might be overtaken by its creation on another lane. A server that does not
   * answer holds up no cancelled transfer for long.
   */
  async creationSettled(): Promise<void> {
    await waitAtMost(CREATION_TIMEOUT_MS, Promise.allSettled(this.#openings));
  }

  async #open(sftp: SFTPWrapper): Promise<Buffer> {
    const mode = this.#openings.length === 0 ? this.#firstMode : this.#laterMode;
    const opening = call<Buffer>((done) => sftp.open(this.#path, mode, this.#attributes, done));
    this.#openings.push(opening);
    // The first one may empty the file; only then may others write to it.
    const [handle] = await Promise.all([opening, this.#openings[0]]);
    return handle;
  }
}

const isNoNewer = (earlier: Stats[], later: Stats[]): boolean =>
  (["size", "mtime"] as const).every(
    (key) => Math.max(...earlier.map((file) => file[key])) <= Math.min(...later.map((file) => file[key])),
  );

/** Not every server applies it, and some refuse it: whoever needs it asks for the file's time afterwards. */
export async function setModificationTime(sftp: SFTPWrapper, path: string, mtime: number): Promise<void> {
  if (mtime > 0) await call((done) => sftp.utimes(path, Date.now() / 1000, mtime, done)).catch(() => {});
}

/** The protocol has no status for a full disk, and servers call it just "Failure". A write has at most `maxLength`. */
export async function explainWriteFailure(
  sftp: SFTPWrapper,
  path: string,
  maxLength: number,
  cause: { code?: number },
): Promise<never> {
  if (cause.code !== SFTP_FAILURE) throw cause;
  const disk = await call<{ f_bavail: number; f_frsize: number }>((done) =>
    sftp.ext_openssh_statvfs(dirname(path), done as never),
  ).catch(() => undefined); // Not every server can tell.
  throw disk && disk.f_bavail * disk.f_frsize < maxLength ? coreFailure("服务器磁盘空间不足", { cause }) : cause;
}
