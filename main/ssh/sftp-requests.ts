import { coreFailure, kindOf } from "../../bridge/error-kinds.ts";
import { modeAfterReplacing } from "../utils/file-modes.ts";
import type { Bytes, SftpAttrs, Uploaded } from "./protocol.ts";
import type { SessionRequests } from "./requests.ts";

const QUICK_TIMEOUT_MS = 10_000;
const WRITE_TIMEOUT_MS = 120_000;
const READ_LIMIT_BYTES = 16 * 1024 * 1024;

export type SftpAttributeChanges = Partial<Pick<SftpAttrs, "mode" | "uid" | "gid" | "mtime">>;

/** Requests about remote files that have a single reply. */
export function createSftpRequests(requests: SessionRequests) {
  const sftpLstat = (sessionId: string, path: string) => requests.send(sessionId, { type: "sftp-lstat", path });
  const sftpSetstat = (sessionId: string, path: string, attrs: SftpAttributeChanges) =>
    requests.send(sessionId, { type: "sftp-setstat", path, attrs });

  const sftpReadFileBuffer = async (sessionId: string, path: string, maxBytes: number): Promise<Buffer> => {
    const bytes = await requests.send(sessionId, { type: "sftp-readfile", path, maxBytes });
    return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  };
  const sftpWriteFileBuffer = (sessionId: string, path: string, bytes: Uint8Array, mode?: number) =>
    requests.send(sessionId, { type: "sftp-writefile", path, content: bytes as Bytes, mode }, WRITE_TIMEOUT_MS);

  return {
    sftpStat: (sessionId: string, path: string) => requests.send(sessionId, { type: "sftp-stat", path }),
    /** For resuming a transfer, which must not wait long for a server that does not answer. */
    sftpStatQuick: (sessionId: string, path: string) =>
      requests.send(sessionId, { type: "sftp-stat", path }, QUICK_TIMEOUT_MS),
    sftpLstat,
    sftpTouch: (sessionId: string, path: string, mtime: number) =>
      requests.send(sessionId, { type: "sftp-touch", path, mtime }),
    sftpReadlink: async (sessionId: string, path: string): Promise<string> =>
      (await requests.send(sessionId, { type: "sftp-readlink", path })).target,
    /** The path without links, up to the last name. */
    sftpRealpath: async (sessionId: string, path: string): Promise<string> =>
      (await requests.send(sessionId, { type: "sftp-realpath", path })).target,
    sftpMkdir: (sessionId: string, path: string, mode?: number) =>
      requests.send(sessionId, { type: "sftp-mkdir", path, mode }),
    sftpRename: (sessionId: string, oldPath: string, newPath: string) =>
      requests.send(sessionId, { type: "sftp-rename", oldPath, newPath }),
    sftpSetstat,
    sftpUnlink: (sessionId: string, path: string) => requests.send(sessionId, { type: "sftp-unlink", path }),
    sftpRmdir: (sessionId: string, path: string) => requests.send(sessionId, { type: "sftp-rmdir", path }),
    sftpChmod: (sessionId: string, path: string, mode: number) =>
      requests.send(sessionId, { type: "sftp-chmod", path, mode }),

    sftpReadFileBuffer,
    sftpReadFile: async (sessionId: string, path: string, maxBytes = READ_LIMIT_BYTES): Promise<string> =>
      (await sftpReadFileBuffer(sessionId, path, maxBytes)).toString("utf8"),
    sftpWriteFileBuffer,
    sftpWriteFile: (sessionId: string, path: string, text: string, mode?: number) =>
      sftpWriteFileBuffer(sessionId, path, Buffer.from(text, "utf8"), mode),

    /** Renames a file to the destination in one step, even if that exists. Both must be on the same disk. */
    sftpAtomicReplace: (
      sessionId: string,
      stagingPath: string,
      destinationPath: string,
      linkPath?: string,
      keepsOld?: boolean,
    ) => requests.send(sessionId, { type: "sftp-atomic-replace", stagingPath, destinationPath, linkPath, keepsOld }),

    /**
     * Gives the staging file the mode and owner of the file that it is about to replace. Attributes in `known` are not
     * requested again.
     */
    async prepareRemoteAtomicReplace(
      sessionId: string,
      stagingPath: string,
      destinationPath: string,
      known: Uploaded = {},
    ): Promise<void> {
      const lookAtReplaced = () =>
        sftpLstat(sessionId, destinationPath).catch((error) =>
          kindOf(error) === "not-found" ? null : Promise.reject(error),
        );
      const [replaced, staged] = await Promise.all([
        known.replaced === undefined ? lookAtReplaced() : known.replaced,
        known.staged ?? sftpLstat(sessionId, stagingPath),
      ]);
      if (!replaced) return;
      if (replaced.isDirectory) throw coreFailure("拒绝用文件替换远程目录");
      if (replaced.isSymbolicLink) throw coreFailure("拒绝用文件替换远程符号链接");

      const mode = modeAfterReplacing(replaced.mode, staged.mode);
      const changes: SftpAttributeChanges = {};
      // Whoever has copied other attributes may have set the replaced file's mode since.
      if (mode !== permissionsOf(staged) || mode !== permissionsOf(replaced)) changes.mode = mode;
      if (replaced.uid !== staged.uid) changes.uid = replaced.uid;
      if (replaced.gid !== staged.gid) changes.gid = replaced.gid;
      if (Object.keys(changes).length > 0) await sftpSetstat(sessionId, stagingPath, changes);
      // Changing the owner or group has cleared these two bits.
      if (replaced.mode & SETUID_AND_SETGID) await sftpSetstat(sessionId, stagingPath, { mode });
    },
  };
}

const SETUID_AND_SETGID = 0o6000;

const permissionsOf = ({ mode }: SftpAttrs) => mode & 0o7777;
