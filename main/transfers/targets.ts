import { coreFailure, kindOf, textForUser } from "../../bridge/error-kinds.ts";
import type { FileVersion } from "../../bridge/records/transfers.ts";
import { shellQuote } from "../../bridge/shell-quote.ts";
import { sshManager } from "../ssh/manager.ts";
import type { FileRequest } from "../ssh/transfer-requests.ts";
import { forEachConcurrently } from "../utils/concurrently.ts";
import { utimes, writeFile } from "../utils/drive-files.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { unlessMissing } from "../utils/unless-missing.ts";
import { inGroups } from "./in-groups.ts";
import type { Remarks } from "./transfer-job.ts";

const FILES_PER_TOUCH = 100;
const MAX_TOUCH_COMMANDS = 4;

/** Returns the file at the path, if there is one. Fails if a file cannot take the place of what is there. */
export async function checkRemoteTarget(sessionId: string, path: string): Promise<FileVersion | undefined> {
  const found = await unlessMissing(sshManager.sftpLstat(sessionId, path));
  if (!found) return undefined;
  if (found.isDirectory) throw coreFailure("拒绝用文件替换远程目录");
  if (found.isSymbolicLink) throw coreFailure("拒绝用文件替换远程符号链接");
  return { size: found.size, mtime: found.mtime };
}

/**
 * Gives what has arrived its name. If something has taken that since the user decided, both stay: `placeBeside` gives it
 * a free name, and the user reads which.
 */
export async function placeOrKeepBoth(
  place: () => Promise<Remarks>,
  placeBeside: () => Promise<string>,
): Promise<Remarks> {
  try {
    return await place();
  } catch (error) {
    if (kindOf(error) !== "target-changed") throw error;
    const values = [await placeBeside()];
    return [textForUser(coreFailure("目标名称在此期间已被占用，传输的内容保存为: {}", { values }))];
  }
}

/** Never fails: without the right time, a later incremental run only transfers the file again. */
export async function applyLocalMtime(path: string, mtime: number): Promise<void> {
  if (mtime <= 0) return;
  await utimes(path, new Date(), mtime).catch((error) => debugLog("sftp", `utimes failed: ${messageOf(error)}`));
}

const MAX_UNSIZED_BYTES = 16 * 1024 * 1024;

/** The largest memory page of any system. */
const MAX_PAGE_BYTES = 64 * 1024;

/**
 * Returns the size to expect of a file that turned out to be shorter than `earlierSize`, which the server had reported.
 * Files in /sys are reported with the size of a memory page, whatever they contain. If the server still reports the
 * same size, the real size is unknown, and 0 is returned.
 */
export const reconsiderSize = (size: number, earlierSize?: number): number =>
  size === earlierSize && size <= MAX_PAGE_BYTES ? 0 : size;

/** Downloads a file that is reported with the size 0, and returns its real size. Files in /proc do have content. */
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

/** Sets modification times by command, for servers that ignore those that are set over SFTP. Never fails. */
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
