import type { InputAttributes, SFTPWrapper, Stats } from "ssh2";
import { shellQuote } from "../../../bridge/shell-quote.ts";
import type { Bytes, SftpAttrs, SshRequestResults } from "../protocol.ts";
import { toAttrs } from "../sftp-attrs.ts";
import { call } from "./call.ts";
import type { Channels } from "./channels.ts";
import { outputOf } from "./commands.ts";
import { failureOf } from "./error-text.ts";
import { type Handlers, type MessageOf, post } from "./messages.ts";
import { RemoteFile } from "./remote-file.ts";
import type { SftpLanes } from "./sftp-lanes.ts";

type Quick =
  | "sftp-stat"
  | "sftp-lstat"
  | "sftp-readlink"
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
  [Type in Quick]: (sftp: SFTPWrapper, message: MessageOf<Type>) => Promise<SshRequestResults[Type]>;
};

/** What is asked of the server's files, one answer to each question. */
export function sftpRequests(lanes: SftpLanes, channels: Channels): Handlers<Quick> {
  const answers: Answers = {
    "sftp-stat": async (sftp, { path }) => toAttrs(await call<Stats>((done) => sftp.stat(path, done))),
    "sftp-lstat": async (sftp, { path }) => toAttrs(await call<Stats>((done) => sftp.lstat(path, done))),
    "sftp-readlink": async (sftp, { path }) => ({ target: await call<string>((done) => sftp.readlink(path, done)) }),
    "sftp-mkdir": (sftp, { path }) => call((done) => sftp.mkdir(path, done)),
    "sftp-unlink": (sftp, { path }) => call((done) => sftp.unlink(path, done)),
    "sftp-rmdir": (sftp, { path }) => call((done) => sftp.rmdir(path, done)),
    "sftp-rename": (sftp, { oldPath, newPath }) => call((done) => sftp.rename(oldPath, newPath, done)),
    "sftp-setstat": (sftp, { path, attrs }) => setAttrs(sftp, path, attrs),
    "sftp-chmod": (sftp, { path, mode }) => call((done) => sftp.chmod(path, mode, done)),
    "sftp-readfile": readFile,
    "sftp-writefile": writeFile,
    "sftp-atomic-replace": (sftp, message) => replace(sftp, message, channels),
  };
  const answer =
    <Type extends Quick>(type: Type) =>
    async (message: MessageOf<Type>) => {
      const { id } = message;
      try {
        const result = await lanes.request<SshRequestResults[Type]>((sftp) => answers[type](sftp, message));
        post({ type: "sftp-result", id, result });
      } catch (error) {
        postSftpError(id, error);
      }
    };
  const handlers = (Object.keys(answers) as Quick[]).map((type) => [type, answer(type)]);
  return Object.fromEntries(handlers);
}

export function postSftpError(id: number, error: unknown): void {
  const { code } = error as { code?: unknown };
  post({ type: "sftp-error", id, ...failureOf(error), ...(typeof code === "number" ? { code } : {}) });
}

/** The protocol sets the owner together with the group, and both times together: what is not given stays as it is. */
async function setAttrs(sftp: SFTPWrapper, path: string, attrs: Partial<SftpAttrs>): Promise<undefined> {
  const { mode, uid, gid, mtime } = attrs;
  const set = (wanted: InputAttributes) => call((done) => sftp.setstat(path, wanted, done));
  const hasHalfOwner = (uid === undefined) !== (gid === undefined);
  const present: Partial<Stats> =
    mtime !== undefined || hasHalfOwner ? await call<Stats>((done) => sftp.stat(path, done)) : {};

  // First, because a new owner takes the setuid and setgid bits away.
  const isOwnerGiven = uid !== undefined || gid !== undefined;
  if (isOwnerGiven) await set({ uid: uid ?? present.uid, gid: gid ?? present.gid });
  const others = {
    ...(mode !== undefined && { mode: mode & 0o7777 }),
    ...(mtime !== undefined && { atime: present.atime ?? mtime, mtime }),
  };
  if (!isOwnerGiven || Object.keys(others).length > 0) await set(others);
}

const PIECE_LENGTH = 128 * 1024;
const PIECES_AT_A_TIME = 8;

/** Reads until nothing comes: the files of /proc name no size and come in short pieces. */
async function readFile(sftp: SFTPWrapper, { path, maxBytes }: MessageOf<"sftp-readfile">): Promise<Bytes> {
  const file = RemoteFile.toRead(path);
  try {
    const handle = await file.on({ sftp });
    const readPiece = async (start: number) => {
      const piece = Buffer.alloc(Math.max(0, Math.min(PIECE_LENGTH, maxBytes - start)));
      let length = 0;
      while (length < piece.length) {
        const count = await call<number>((done) =>
          sftp.read(handle, piece, length, piece.length - length, start + length, done),
        );
        if (count === 0) break;
        length += count;
      }
      return piece.subarray(0, length);
    };
    const pieces: Buffer[] = [];
    while (pieces.every(({ length }) => length === PIECE_LENGTH)) {
      const starts = Array.from({ length: PIECES_AT_A_TIME }, (_, index) => (pieces.length + index) * PIECE_LENGTH);
      pieces.push(...(await Promise.all(starts.map(readPiece))));
    }
    return new Uint8Array(Buffer.concat(pieces));
  } finally {
    file.close();
  }
}

async function writeFile(sftp: SFTPWrapper, { path, content, mode }: MessageOf<"sftp-writefile">): Promise<undefined> {
  const file = RemoteFile.toWrite(path, { mode });
  try {
    const handle = await file.on({ sftp });
    const bytes = Buffer.from(content.buffer, content.byteOffset, content.byteLength);
    const writes: Promise<undefined>[] = [];
    for (let start = 0; start < bytes.length; start += PIECE_LENGTH) {
      const length = Math.min(PIECE_LENGTH, bytes.length - start);
      writes.push(call((done) => sftp.write(handle, bytes, start, length, start, done)));
    }
    await Promise.all(writes);
    // What somebody has just saved shall survive a power cut there.
    await ifSupported(call((done) => sftp.ext_openssh_fsync(handle, done)));
  } finally {
    file.close();
  }
}

/** Whether the server knows an extension. Its refusals carry a status, those of the library do not. */
async function ifSupported(request: Promise<undefined>): Promise<boolean> {
  try {
    await request;
    return true;
  } catch (error) {
    if ((error as { code?: number }).code === undefined) return false;
    throw error;
  }
}

/** The old file stays whole until the new one has its name: nothing here deletes first. */
async function replace(
  sftp: SFTPWrapper,
  { stagingPath, destinationPath }: MessageOf<"sftp-atomic-replace">,
  channels: Channels,
): Promise<undefined> {
  if (await ifSupported(call((done) => sftp.ext_openssh_rename(stagingPath, destinationPath, done)))) return;
  try {
    await call((done) => sftp.rename(stagingPath, destinationPath, done)); // Enough where nothing stands in the way.
  } catch (refusal) {
    const [staging, destination] = [shellQuote(stagingPath), shellQuote(destinationPath)];
    const command = `[ ! -d ${destination} ] && mv -f ${staging} ${destination}`;
    const { code } = await outputOf(channels, command, AbortSignal.timeout(20_000));
    if (code !== 0) throw refusal;
  }
}
