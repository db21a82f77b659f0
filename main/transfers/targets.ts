import { coreFailure, kindOf } from "../../bridge/error-kinds.ts";
import { shellQuote } from "../../bridge/shell-quote.ts";
import { PRIVATE_STAGING_MODE } from "../sftp/staging.ts";
import { sshManager } from "../ssh/manager.ts";
import type { FileRequest } from "../ssh/transfer-requests.ts";
import { forEachConcurrently } from "../utils/concurrently.ts";
import { lstat, utimes, writeFile } from "../utils/drive-files.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { inGroups } from "./in-groups.ts";

const FILES_PER_TOUCH = 100;
const MAX_TOUCH_COMMANDS = 4;

/** Gives nothing for a path that does not exist. */
export const unlessMissing = <Result>(lookup: Promise<Result>): Promise<Result | undefined> =>
  lookup.catch((error) => (kindOf(error) === "not-found" ? undefined : Promise.reject(error)));

/** The mode to create a staging file with: private when it will replace something, otherwise the system's own. */
export const localStagingMode = async (destinationPath: string): Promise<number | undefined> =>
  (await unlessMissing(lstat(destinationPath))) && PRIVATE_STAGING_MODE;

export const remoteStagingMode = async (sessionId: string, destinationPath: string): Promise<number | undefined> =>
  (await unlessMissing(sshManager.sftpLstat(sessionId, destinationPath))) && PRIVATE_STAGING_MODE;

/** A time that cannot be set only makes a later incremental run move the file again. */
export async function applyLocalMtime(path: string, mtime: number): Promise<void> {
  if (mtime <= 0) return;
  await utimes(path, new Date(), mtime).catch((error) => debugLog("sftp", `utimes failed: ${messageOf(error)}`));
}

const MAX_UNSIZED_BYTES = 16 * 1024 * 1024;

/** No system has larger pages. */
const MAX_PAGE_BYTES = 64 * 1024;

/**
 * The size to expect of a file that was not as long as the size that was stated earlier. Files of /sys have the size of
 * a page, whatever they contain. If the server still states that size, it is taken for unknown, which is 0.
 */
export const reconsiderSize = (size: number, earlierSize?: number): number =>
  size === earlierSize && size <= MAX_PAGE_BYTES ? 0 : size;

/** Fetches a file whose size the server states as 0, which it also does for those of /proc. Gives the true size. */
export async function fetchUnsizedFile(
  sessionId: string,
  { remotePath, localPath, mode }: Pick<FileRequest, "remotePath" | "localPath" | "mode">,
): Promise<number> {
  const bytes = await sshManager.sftpReadFileBuffer(sessionId, remotePath, MAX_UNSIZED_BYTES + 1);
  if (bytes.length > MAX_UNSIZED_BYTES) {
    throw coreFailure("服务器没有给出文件大小，且内容超过 16 MB，无法下载", { kind: "too-large" });
  }
  await writeFile(localPath, bytes, { mode });
  return bytes.length;
}

/** For servers that acknowledge a time set over SFTP and do not apply it. Never fails. */
export async function touchRemoteFiles(sessionId: string, files: { remotePath: string; mtime: number }[]) {
  const touches = files
    .filter(({ mtime }) => mtime > 0)
    .map(({ remotePath, mtime }) => `touch -c -d @${Math.floor(mtime)} -- ${shellQuote(remotePath)}`);
  await forEachConcurrently(inGroups(touches, FILES_PER_TOUCH), MAX_TOUCH_COMMANDS, (group) =>
    sshManager
      .exec(sessionId, `${group.join("; ")} 2>/dev/null || true`)
      .catch((error) => debugLog("sftp", `touch failed: ${messageOf(error)}`)),
  );
}
