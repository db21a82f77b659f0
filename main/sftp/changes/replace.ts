import path from "node:path/posix";
import { coreFailure, kindOf, textForUser } from "../../../bridge/error-kinds.ts";
import type { FileVersion, RemoteFileEntry } from "../../../bridge/records/transfers.ts";
import { isSessionUnavailableError } from "../../ssh/lost-session.ts";
import { sshManager } from "../../ssh/manager.ts";
import { debugLog } from "../../utils/logs.ts";
import { unlessMissing } from "../../utils/unless-missing.ts";
import {
  type ExistingPathInfo,
  isSftpPermissionError,
  type KnownPathInfo,
  requireRemotePathInfo,
} from "../path-info.ts";
import { defineRepair } from "../repairs.ts";
import { createRemoteStagingPath, isManagedName } from "../staging.ts";
import { deleteUnchanged } from "./delete.ts";
import { renameIfFree, renameToFreeName } from "./free-name.ts";
import type { Mark } from "./mark.ts";
import { commitRemoteStagingFile, parentOf, placeOnServer } from "./place.ts";
import { Replacement, replacedFilesRemoved } from "./replaced-file.ts";
import { rewriteRemoteFile } from "./rewrite.ts";
import { untilUnused } from "./uses.ts";

const versionOf = ({ size, modifiedAt }: RemoteFileEntry): FileVersion => ({ size, mtime: modifiedAt / 1000 });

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

/**
 * Replaces a file with another one that need not be a staging file. Returns false if the server cannot do that in one
 * step, as between two disks.
 */
export async function replaceFile(
  sessionId: string,
  sourcePath: string,
  destinationPath: string,
  { entry }: ExistingPathInfo,
): Promise<boolean> {
  if (parentOf(sourcePath) === parentOf(destinationPath)) {
    await commitRemoteStagingFile(sessionId, sourcePath, destinationPath);
    await replacedFilesRemoved(sessionId);
    return true;
  }
  try {
    const replacement = new Replacement(sessionId, destinationPath, versionOf(entry));
    await replacement.prepare();
    await replacement.carryOut(sourcePath);
    await replacedFilesRemoved(sessionId);
    return true;
  } catch (error) {
    if (isSessionUnavailableError(error) || kindOf(error) === "timeout") throw error;
    if (!isSftpPermissionError(error)) return false;
    // The user may write to the file, but not replace it.
    await rewriteRemoteFile(sessionId, sourcePath, destinationPath);
    return true;
  }
}

const isMissing = async (sessionId: string, remotePath: string): Promise<boolean> =>
  (await requireRemotePathInfo(sessionId, remotePath)).kind === "missing";

interface ReplacedPaths extends Record<string, string> {
  backupPath: string;
  destinationPath: string;
}

/** Puts a path back that was set aside, if nothing has taken its place, or else shows it beside what has. */
const setAside = defineRepair(
  "restore-replaced",
  async (sessionId, paths: ReplacedPaths) => {
    if (await isMissing(sessionId, paths.backupPath)) return;
    if (await isMissing(sessionId, paths.destinationPath)) {
      return renameIfFree(sessionId, paths.backupPath, paths.destinationPath);
    }
    const kept = await showBackup(sessionId, paths);
    debugLog("sftp", `something else has taken the place of ${paths.destinationPath}; the old one is kept as ${kept}`);
  },
  { isRetried: true },
);

/** Deletes what was replaced. `mark` is the name of the mark that was set beside it before. */
const replaced = defineRepair(
  "delete-replaced",
  async (sessionId, paths: ReplacedPaths & { mark: string }) => {
    if (!(await isMissing(sessionId, paths.backupPath))) await deleteBackup(sessionId, paths);
    // The link may have been lost between the two.
    const mark = path.join(path.dirname(paths.backupPath), paths.mark);
    await unlessMissing(sshManager.sftpUnlink(sessionId, mark));
  },
  { isRetried: true },
);

/**
 * Moves a file or directory to a free name, or into the place of what the user has seen there: `destination`. What came
 * later is not replaced, or is kept beside it; the sentence that may be returned says where. `mark` was set beside the
 * destination.
 */
export async function putInPlace(
  sessionId: string,
  sourcePath: string,
  destinationPath: string,
  destination: KnownPathInfo,
  mark: Mark,
): Promise<string | undefined> {
  if (destination.kind === "missing") {
    await renameIfFree(sessionId, sourcePath, destinationPath);
    return undefined;
  }
  if (destination.kind === "file" && isManagedName(path.basename(sourcePath))) {
    await placeOnServer(sessionId, sourcePath, destinationPath, versionOf(destination.entry));
    await replacedFilesRemoved(sessionId);
    return undefined;
  }
  await mark.isSet;
  return replaceInSteps(sessionId, sourcePath, destinationPath, mark);
}

/**
 * Replaces an existing destination with the source in two steps, since no server can replace a directory in one. The
 * old one is then deleted, except for what has changed since `mark` was set in its directory, and what the user may not
 * delete. That is kept beside it, and the sentence returned says where.
 */
async function replaceInSteps(
  sessionId: string,
  sourcePath: string,
  destinationPath: string,
  mark: Mark,
): Promise<string | undefined> {
  const paths = { backupPath: createRemoteStagingPath(destinationPath, "replace-backup"), destinationPath };
  const repair = await setAside({ sessionId }, paths).record();
  try {
    // Something may have begun there while the source was copied.
    await untilUnused(sessionId, destinationPath);
    await renameIfFree(sessionId, destinationPath, paths.backupPath);
    await renameIfFree(sessionId, sourcePath, destinationPath);
  } catch (error) {
    await repair.carryOut();
    throw error;
  }
  // These changes to the stored repairs are written to disk together.
  repair.drop();
  mark.forget();
  const marked = { ...paths, mark: mark.name };
  const deletion = await replaced({ sessionId }, marked).record();
  try {
    const rest = await deleteBackup(sessionId, marked);
    deletion.drop();
    return rest;
  } catch {
    void deletion.carryOut();
    return undefined;
  }
}

async function deleteBackup(sessionId: string, paths: ReplacedPaths & { mark: string }): Promise<string | undefined> {
  const reason = await deleteUnchanged(sessionId, paths.backupPath, paths.mark);
  if (reason === undefined) return undefined;
  const kept = await showBackup(sessionId, paths);
  const values = [kept, reason.replaceAll(paths.backupPath, kept)];
  return textForUser(coreFailure("被替换的文件夹中有内容未删除，保留在: {} ({})", { values }));
}

/** Gives what was set aside a name that the user can see. */
const showBackup = (sessionId: string, { backupPath, destinationPath }: ReplacedPaths): Promise<string> =>
  renameToFreeName(sessionId, backupPath, `${destinationPath}.old`);
