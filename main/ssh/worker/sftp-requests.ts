import { dirname, normalize } from "node:path/posix";
import type { InputAttributes, SFTPWrapper, Stats } from "ssh2";
import { coreFailure, errorOfKind, kindOf } from "../../../bridge/error-kinds.ts";
import { MAX_REMOTE_PATH_LENGTH } from "../../../bridge/limits.ts";
import { shellQuote } from "../../../bridge/shell-quote.ts";
import type { Bytes, ReplaceOutcome, SftpAttrs, SshRequestResults } from "../protocol.ts";
import { toAttrs } from "../sftp-attrs.ts";
import { call } from "./call.ts";
import type { Channels } from "./channels.ts";
import { outputOf } from "./commands.ts";
import { failureOf } from "./error-text.ts";
import type { Line, LineWindow } from "./line-window.ts";
import type { Link } from "./link.ts";
import { type Handlers, type MessageOf, post } from "./messages.ts";
import { explainWriteFailure, RemoteFile, setModificationTime } from "./remote-file.ts";
import type { SftpLanes } from "./sftp-lanes.ts";

type Quick =
  | "sftp-stat"
  | "sftp-lstat"
  | "sftp-readlink"
  | "sftp-realpath"
  | "sftp-touch"
  | "sftp-mkdir"
  | "sftp-unlink"
  | "sftp-rmdir"
  | "sftp-rename"
  | "sftp-setstat"
  | "sftp-chmod"
  | "sftp-readfile"
  | "sftp-writefile"
  | "sftp-atomic-replace";

type Answers = {
  [Type in Quick]: (
    sftp: SFTPWrapper,
    message: MessageOf<Type>,
    noteAnswer: () => void,
  ) => Promise<SshRequestResults[Type]>;
};

/** Handles all requests about remote files that have a single reply. */
export function sftpRequests(
  lanes: SftpLanes,
  channels: Channels,
  line: Line,
  { waitForDrain }: Link,
): Handlers<Quick | "give-up"> {
  const awaited = new Set<number>();
  const answers: Answers = {
    "sftp-stat": async (sftp, { path }) => toAttrs(await call<Stats>((done) => sftp.stat(path, done))),
    "sftp-lstat": async (sftp, { path }) => toAttrs(await call<Stats>((done) => sftp.lstat(path, done))),
    "sftp-readlink": (sftp, { path }) => targetOf((done) => sftp.readlink(path, done)),
    "sftp-realpath": (sftp, { path }) => targetOf((done) => sftp.realpath(path, done)),
    "sftp-touch": async (sftp, { path, mtime }) => {
      void setModificationTime(sftp, path, mtime); // The server handles both requests in order.
      return toAttrs(await call<Stats>((done) => sftp.stat(path, done)));
    },
    "sftp-mkdir": (sftp, { path, mode }) => call((done) => sftp.mkdir(path, mode === undefined ? {} : { mode }, done)),
    "sftp-unlink": (sftp, { path }) => call((done) => sftp.unlink(path, done)),
    "sftp-rmdir": (sftp, { path }) => call((done) => sftp.rmdir(path, done)),
    "sftp-rename": (sftp, { oldPath, newPath }) => rename(sftp, oldPath, newPath),
    "sftp-setstat": (sftp, { path, attrs }) => setAttrs(sftp, path, attrs),
    "sftp-chmod": (sftp, { path, mode }) => call((done) => sftp.chmod(path, mode, done)),
    "sftp-readfile": (sftp, message, noteAnswer) => readFile(sftp, message, line.down, noteAnswer),
    "sftp-writefile": (sftp, message, noteAnswer) => writeFile(sftp, message, line.up, waitForDrain, noteAnswer),
    "sftp-atomic-replace": (sftp, message) => replace(sftp, message, channels),
  };
  const answer =
    <Type extends Quick>(type: Type) =>
    async (message: MessageOf<Type>) => {
      const { id } = message;
      awaited.add(id);
      try {
        const result = await lanes.request<SshRequestResults[Type]>((sftp, noteAnswer) => {
          if (!awaited.has(id)) throw errorOfKind("timeout", "The request was given up before it was sent");
          return answers[type](sftp, message, noteAnswer);
        });
        post({ type: "sftp-result", id, result });
      } catch (error) {
        postSftpError(id, error);
      } finally {
        awaited.delete(id);
      }
    };
  const handlers = (Object.keys(answers) as Quick[]).map((type) => [type, answer(type)]);
  return { ...Object.fromEntries(handlers), "give-up": ({ id }: MessageOf<"give-up">) => awaited.delete(id) };
}

async function targetOf(ask: (done: (error: Error | undefined, target: string) => void) => void) {
  const target = await call<string>(ask);
  // A shortened target would be a different path.
  if (target.length > MAX_REMOTE_PATH_LENGTH) {
    throw coreFailure("服务器的文件服务应答有误: {}", { values: [`${target.slice(0, 50)}…`] });
  }
  return { target };
}

export function postSftpError(id: number, error: unknown): void {
  const { code } = error as { code?: unknown };
  post({ type: "sftp-error", id, ...failureOf(error), ...(typeof code === "number" ? { code } : {}) });
}

/**
 * Changes only the given attributes. SFTP can set the owner only together with the group, and the modification time
 * only together with the access time, so the other value is read first.
 */
async function setAttrs(sftp: SFTPWrapper, path: string, attrs: Partial<SftpAttrs>): Promise<undefined> {
  const { mode, uid, gid, mtime } = attrs;
  const set = (wanted: InputAttributes) => call((done) => sftp.setstat(path, wanted, done));
  const hasHalfOwner = (uid === undefined) !== (gid === undefined);
  const present: Partial<Stats> =
    mtime !== undefined || hasHalfOwner ? await call<Stats>((done) => sftp.stat(path, done)) : {};

  // The owner is changed first, because that clears the setuid and setgid bits.
  const isOwnerGiven = uid !== undefined || gid !== undefined;
  if (isOwnerGiven) await set({ uid: uid ?? present.uid, gid: gid ?? present.gid });
  const others = {
    ...(mode !== undefined && { mode: mode & 0o7777 }),
    ...(mtime !== undefined && { atime: present.atime ?? mtime, mtime }),
  };
  if (!isOwnerGiven || Object.keys(others).length > 0) await set(others);
}

const MAX_PIECE_LENGTH = 128 * 1024;
/**
 * How many pieces of a document are in flight at most. Its size is not known while it is read, so a short one is
 * requested this far past its end.
 */
const MAX_PIECES_AT_A_TIME = 16;
const REPORT_INTERVAL_MS = 1000;

/**
 * Reads a file until the server returns no more data, because files in /proc have no size, and arrive in short pieces.
 * Of one that has a size, as much is enough. From a far server, a busy log would bring something new with each answer.
 */
async function readFile(
  sftp: SFTPWrapper,
  { id, path, maxBytes }: MessageOf<"sftp-readfile">,
  window: LineWindow,
  noteAnswer: () => void,
): Promise<Bytes> {
  const file = RemoteFile.toRead(path);
  const pieces: Buffer[] = [];
  let end = maxBytes;
  const readPiece = async (handle: Buffer, sizing: Promise<number>, start: number, length: number) => {
    const piece = Buffer.alloc(length);
    pieces.push(piece);
    for (let done = 0; done < length; ) {
      const count = await call<number>((answer) => sftp.read(handle, piece, done, length - done, start + done, answer));
      done += count;
      const isWhole = done < length && start + done >= (await sizing);
      if (count > 0 && !isWhole) continue;
      end = Math.min(end, start + done);
      break;
    }
  };
  try {
    const handle = await file.on({ sftp });
    const sizing = call<Stats>((done) => sftp.fstat(handle, done)).then(
      ({ size }) => size || Number.POSITIVE_INFINITY,
      () => Number.POSITIVE_INFINITY, // Not every server tells it.
    );
    await moveDocument(
      id,
      window,
      () => end,
      (start, length) => readPiece(handle, sizing, start, length).then(noteAnswer),
    );
    return new Uint8Array(Buffer.concat(pieces).subarray(0, end));
  } finally {
    file.close();
  }
}

async function writeFile(
  sftp: SFTPWrapper,
  { id, path, content, mode }: MessageOf<"sftp-writefile">,
  window: LineWindow,
  waitForDrain: Link["waitForDrain"],
  noteAnswer: () => void,
): Promise<undefined> {
  const file = RemoteFile.toWrite(path, { mode });
  try {
    const handle = await file.on({ sftp });
    const bytes = Buffer.from(content.buffer, content.byteOffset, content.byteLength);
    await moveDocument(
      id,
      window,
      () => bytes.length,
      async (start, length) => {
        await waitForDrain();
        await call((done) => sftp.write(handle, bytes, start, length, start, done)).catch((error) =>
          explainWriteFailure(sftp, path, MAX_PIECE_LENGTH, error),
        );
        noteAnswer();
      },
    );
    // A document that the user has just saved must survive a power cut of the server.
    await ifSupported(call((done) => sftp.ext_openssh_fsync(handle, done)));
  } finally {
    file.close();
  }
}

/**
 * Moves a document in pieces, as many at a time as the line has room for. `end` is called for each piece, because a
 * read may find that the file is shorter.
 */
async function moveDocument(
  id: number,
  window: LineWindow,
  end: () => number,
  movePiece: (start: number, length: number) => Promise<unknown>,
): Promise<void> {
  const moving = new Set<Promise<unknown>>();
  let failure: { error: unknown } | undefined;
  let reportedAt = performance.now();
  for (let start = 0; start < end() && !failure; ) {
    if (moving.size >= MAX_PIECES_AT_A_TIME) await Promise.race(moving);
    const noteAnswer = await window.enter(Math.min(window.pieceLength, MAX_PIECE_LENGTH));
    const length = Math.min(window.pieceLength, MAX_PIECE_LENGTH, end() - start);
    if (length <= 0) {
      noteAnswer();
      break;
    }
    const piece = movePiece(start, length)
      .catch((error) => {
        failure ??= { error };
      })
      .finally(() => {
        noteAnswer();
        moving.delete(piece);
      });
    moving.add(piece);
    start += length;
    if (performance.now() - reportedAt < REPORT_INTERVAL_MS) continue;
    // Tells the core that the request makes progress. On a slow line, it may take longer than the timeout for a silent
    // one.
    reportedAt = performance.now();
    post({ type: "sftp-moving", id });
  }
  await Promise.all(moving);
  if (failure) throw failure.error;
}

/**
 * Returns false if the server does not support the extension that the request uses. In that case the library itself
 * throws an error, without the status code that errors from the server have.
 */
async function ifSupported(request: Promise<undefined>): Promise<boolean> {
  try {
    await request;
    return true;
  } catch (error) {
    if ((error as { code?: number }).code === undefined) return false;
    throw error;
  }
}

/** Never overwrites: if the new name is taken, this fails as "target-changed". */
export async function rename(sftp: SFTPWrapper, oldPath: string, newPath: string): Promise<undefined> {
  try {
    await call((done) => sftp.rename(oldPath, newPath, done));
  } catch (error) {
    // SFTP has no status for a name that is taken, and servers report only "Failure".
    if (failureOf(error).kind !== undefined) throw error;
    const isTaken = await call<Stats>((done) => sftp.lstat(newPath, done)).then(
      () => true,
      () => false,
    );
    if (!isTaken) throw error;
    throw coreFailure("目标路径已存在: {}", { values: [newPath], kind: "target-changed", cause: error });
  }
}

const parentOf = (file: string) => dirname(normalize(file));

/**
 * Gives a staging file the name of its destination. The old file is never deleted first, so it stays intact if this
 * fails.
 *
 * The server works through the requests in order, so hardly anything can happen between the link to the old file, the
 * rename, and the look at what was replaced.
 */
async function replace(
  sftp: SFTPWrapper,
  { stagingPath, destinationPath, linkPath, keepsOld }: MessageOf<"sftp-atomic-replace">,
  channels: Channels,
): Promise<ReplaceOutcome> {
  const linking =
    linkPath !== undefined &&
    call((done) => sftp.ext_openssh_hardlink(destinationPath, linkPath, done)).then(
      () => true,
      () => false, // Not every server or disk can do this, and there may be no old file.
    );
  if (linkPath !== undefined && keepsOld && !(await linking)) {
    return replaceAfterMove(sftp, stagingPath, destinationPath, linkPath);
  }
  const renaming = ifSupported(call((done) => sftp.ext_openssh_rename(stagingPath, destinationPath, done)));
  const lookAtOld = () =>
    linkPath === undefined
      ? undefined
      : call<Stats>((done) => sftp.lstat(linkPath, done)).then(toAttrs, () => undefined);
  let old = lookAtOld();
  if (!(await renaming)) {
    try {
      await replaceWithoutExtension(sftp, stagingPath, destinationPath, channels);
    } catch (error) {
      if (kindOf(error) !== "unsupported" || linkPath === undefined || (await linking)) throw error;
      return replaceAfterMove(sftp, stagingPath, destinationPath, linkPath);
    }
    old = lookAtOld();
  }
  return { isLinked: await linking, old: await old };
}

/** For disks without links, and servers that replace nothing and run no commands. For a moment, nothing has the name. */
async function replaceAfterMove(
  sftp: SFTPWrapper,
  stagingPath: string,
  destinationPath: string,
  linkPath: string,
): Promise<ReplaceOutcome> {
  const isLinked = await call((done) => sftp.rename(destinationPath, linkPath, done)).then(
    () => true,
    (error) => (failureOf(error).kind === "not-found" ? false : Promise.reject(error)),
  );
  try {
    await call((done) => sftp.rename(stagingPath, destinationPath, done));
  } catch (error) {
    if (isLinked) await call((done) => sftp.rename(linkPath, destinationPath, done));
    throw error;
  }
  const old = isLinked ? await call<Stats>((done) => sftp.lstat(linkPath, done)).then(toAttrs) : undefined;
  return { isLinked, old };
}

async function replaceWithoutExtension(
  sftp: SFTPWrapper,
  stagingPath: string,
  destinationPath: string,
  channels: Channels,
): Promise<void> {
  try {
    await call((done) => sftp.rename(stagingPath, destinationPath, done)); // Works unless the destination exists.
  } catch (refusal) {
    // If the destination is on another disk, `mv` would delete the old file before it copies the new one.
    if (parentOf(stagingPath) !== parentOf(destinationPath)) throw refusal;
    const [staging, destination] = [shellQuote(stagingPath), shellQuote(destinationPath)];
    const command = `[ ! -d ${destination} ] && mv -f ${staging} ${destination}`;
    const { code } = await outputOf(channels, command, AbortSignal.timeout(20_000));
    if (code !== 0) throw refusal;
  }
}
