import path from "node:path/posix";
import { coreFailure, kindOf } from "../../bridge/error-kinds.ts";
import { isSessionUnavailableError } from "../ssh/lost-session.ts";
import { sshManager } from "../ssh/manager.ts";
import type { Uploaded } from "../ssh/protocol.ts";
import { deleteRemotePath } from "./delete.ts";
import {
  type ExistingPathInfo,
  isSftpPathNotFoundError,
  isSftpPermissionError,
  requireRemotePathInfo,
} from "./path-info.ts";
import { removeStagedTree } from "./remote-cleanup.ts";
import { defineRepair } from "./repairs.ts";
import { rewriteRemoteFile } from "./rewrite.ts";
import { createRemoteStagingPath } from "./staging.ts";

type Kind = Pick<ExistingPathInfo, "kind">;

/** A file may replace only a file, and a directory only a directory. */
export function assertReplaceCompatible(source: Kind, destination: Kind): void {
  if (isLinkOrSpecial(source)) throw coreFailure("拒绝用符号链接或特殊文件替换目标");
  if ((source.kind === "directory") !== (destination.kind === "directory")) {
    throw coreFailure(source.kind === "directory" ? "拒绝用目录替换非目录目标" : "拒绝用文件替换目录目标");
  }
  if (isLinkOrSpecial(destination)) throw coreFailure("拒绝替换符号链接或特殊文件");
}

export const isLinkOrSpecial = ({ kind }: Kind): boolean => kind === "symlink" || kind === "other";

const parentOf = (file: string) => path.dirname(path.normalize(file));

/**
 * Writes new content to a staging path beside the destination. If the user may write to an existing destination but not
 * to its directory, the staging path is in the user's home directory.
 */
export const writeStagingFile = <Result>(
  besidePath: string,
  replacesFile: boolean,
  write: (stagingPath: string) => Promise<Result>,
): Promise<Result> =>
  write(besidePath).catch((error) => {
    if (!replacesFile || !isSftpPermissionError(error)) throw error;
    return write(path.basename(besidePath));
  });

/**
 * Replaces the destination with a staging file, which takes over the mode and owner of an existing file. The
 * replacement is atomic where that is possible and allowed. Otherwise the content of the existing file is overwritten.
 */
export async function commitRemoteStagingFile(
  sessionId: string,
  stagingPath: string,
  destinationPath: string,
  known?: Uploaded,
): Promise<void> {
  const isBeside = parentOf(stagingPath) === parentOf(destinationPath);
  const mayReplace =
    isBeside &&
    (await unlessDenied(sshManager.prepareRemoteAtomicReplace(sessionId, stagingPath, destinationPath, known)));
  if (!mayReplace) return rewriteRemoteFile(sessionId, stagingPath, destinationPath);
  try {
    await sshManager.sftpAtomicReplace(sessionId, stagingPath, destinationPath);
  } catch (refusal) {
    // Nothing can take the place of a file that is a mount point, as in containers. Servers do not give that reason.
    if (kindOf(refusal) !== undefined && !isSftpPermissionError(refusal)) throw refusal;
    await rewriteRemoteFile(sessionId, stagingPath, destinationPath).catch((error) => {
      throw isSftpPathNotFoundError(error) ? refusal : error;
    });
  }
}

const unlessDenied = (request: Promise<void>): Promise<boolean> =>
  request.then(
    () => true,
    (error) => (isSftpPermissionError(error) ? false : Promise.reject(error)),
  );

/** Replaces an existing destination with the source. The old destination is kept until that has succeeded. */
export async function replaceRemotePath(
  sessionId: string,
  sourcePath: string,
  destinationPath: string,
  destination: Kind,
): Promise<void> {
  if (destination.kind === "file") {
    if (parentOf(sourcePath) === parentOf(destinationPath)) {
      return commitRemoteStagingFile(sessionId, sourcePath, destinationPath);
    }
    try {
      return await sshManager.sftpMoveOver(sessionId, sourcePath, destinationPath);
    } catch (error) {
      if (isSessionUnavailableError(error) || kindOf(error) === "timeout") throw error;
      // The user may write to the file, but not replace it.
      if (isSftpPermissionError(error)) return rewriteRemoteFile(sessionId, sourcePath, destinationPath);
    }
  }

  // Not every server can replace a file atomically, and none can replace a directory that way.
  const backupPath = createRemoteStagingPath(destinationPath, "replace-backup");
  const repair = await replacedPath({ sessionId }, { backupPath, sourcePath, destinationPath }).record();
  try {
    await sshManager.sftpRename(sessionId, destinationPath, backupPath);
    await sshManager.sftpRename(sessionId, sourcePath, destinationPath);
  } finally {
    await repair.carryOut();
  }
}

interface ReplacedPaths extends Record<string, string> {
  backupPath: string;
  sourcePath: string;
  destinationPath: string;
}

/**
 * Completes a replacement that may have been interrupted at any step. The backup is deleted, or restored if nothing has
 * taken its place.
 */
const replacedPath = defineRepair(
  "restore-replaced",
  async (sessionId, { backupPath, sourcePath, destinationPath }: ReplacedPaths) => {
    const kindAt = async (remotePath: string) => (await requireRemotePathInfo(sessionId, remotePath)).kind;
    if ((await kindAt(backupPath)) === "missing") return;
    // An SFTP rename never overwrites an existing file.
    if ((await kindAt(destinationPath)) === "missing") {
      return sshManager.sftpRename(sessionId, backupPath, destinationPath);
    }
    if ((await kindAt(sourcePath)) !== "missing") {
      // Someone else has created a file at the destination in the meantime.
      return sshManager.sftpRename(sessionId, backupPath, `${destinationPath}.old`);
    }
    await removeStagedTree(sessionId, backupPath).catch(() => deleteRemotePath(sessionId, backupPath));
  },
  { isRetried: true },
);
