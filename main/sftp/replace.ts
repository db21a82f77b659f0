import path from "node:path/posix";
import { shellQuote } from "../../bridge/shell-quote.ts";
import { sshManager } from "../ssh/manager.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { deleteRemotePath } from "./delete.ts";
import type { ExistingPathInfo } from "./path-info.ts";
import { quotePath, runRemoteCommand, TREE_COMMAND_TIMEOUT_MS } from "./remote-command.ts";
import { createRemoteStagingPath } from "./staging.ts";

type Kind = Pick<ExistingPathInfo, "kind">;

/** Only a file replaces a file, and a directory a directory. */
export function assertReplaceCompatible(source: Kind, destination: Kind): void {
  if (isLinkOrSpecial(source)) throw new Error("拒绝用符号链接或特殊文件替换目标");
  if ((source.kind === "directory") !== (destination.kind === "directory")) {
    throw new Error(source.kind === "directory" ? "拒绝用目录替换非目录目标" : "拒绝用文件替换目录目标");
  }
  if (isLinkOrSpecial(destination)) throw new Error("拒绝替换符号链接或特殊文件");
}

export const isLinkOrSpecial = ({ kind }: Kind): boolean => kind === "symlink" || kind === "other";

/** Puts a staging file in its destination's place in one step. It takes the mode and owner of a file that was there. */
export async function commitRemoteStagingFile(
  sessionId: string,
  stagingPath: string,
  destinationPath: string,
): Promise<void> {
  await sshManager.prepareRemoteAtomicReplace(sessionId, stagingPath, destinationPath);
  await sshManager.sftpAtomicReplace(sessionId, stagingPath, destinationPath);
}

/** Puts the source in the place of an existing destination, which is kept until that has succeeded. */
export async function replaceRemotePath(
  sessionId: string,
  sourcePath: string,
  destinationPath: string,
  destination: Kind,
): Promise<void> {
  const parentOf = (file: string) => path.dirname(path.normalize(file));
  if (destination.kind === "file" && parentOf(sourcePath) === parentOf(destinationPath)) {
    return commitRemoteStagingFile(sessionId, sourcePath, destinationPath);
  }

  const backupPath = createRemoteStagingPath(destinationPath, "replace-backup");
  await sshManager.sftpRename(sessionId, destinationPath, backupPath);
  try {
    await sshManager.sftpRename(sessionId, sourcePath, destinationPath);
  } catch (error) {
    await restoreBackup(sessionId, backupPath, destinationPath);
    throw error;
  }
  await deleteRemotePath(sessionId, backupPath).catch((error) =>
    debugLog(`[sftp] replaced ${destinationPath} but failed to remove backup ${backupPath}: ${messageOf(error)}`),
  );
}

async function restoreBackup(sessionId: string, backupPath: string, destinationPath: string): Promise<void> {
  const restore = () => sshManager.sftpRename(sessionId, backupPath, destinationPath);
  try {
    await restore();
  } catch (error) {
    await restore().catch(() => debugLog(`[sftp] failed to restore ${destinationPath} from backup ${backupPath}`));
    throw error;
  }
}

/*
 * The tree may hold directories that their owner can't write to. And its command may still be filling it: no signal
 * reaches the commands of a lost link, nor root's. Then the removal is repeated in the background, for two minutes.
 * It prints nothing, so that it outlasts a closed link.
 */
const REMOVE_TREE_SCRIPT = [
  "exec >/dev/null 2>&1",
  'remove() { rm -rf "$1" || { chmod -R u+rwx "$1"; rm -rf "$1"; }; }',
  'remove "$1" && exit',
  'for seconds in 1 2 4 8 15 30 60; do sleep $seconds; remove "$1" && break; done & exit 1',
].join("; ");

/** Removes what a command has staged. */
export async function removeStagedTree(sessionId: string, stagingPath: string): Promise<void> {
  const command = `sh -c ${shellQuote(REMOVE_TREE_SCRIPT)} sh ${quotePath(stagingPath)}`;
  await runRemoteCommand(sessionId, command, TREE_COMMAND_TIMEOUT_MS);
}
