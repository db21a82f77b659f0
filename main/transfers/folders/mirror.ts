import path from "node:path";
import { coreFailure, textForUser } from "../../../bridge/error-kinds.ts";
import { trashItem } from "../../../desktop/system.ts";
import { isManagedName } from "../../sftp/staging.ts";
import { sshManager } from "../../ssh/manager.ts";
import { forEachConcurrently } from "../../utils/concurrently.ts";
import { readdir, rmdir } from "../../utils/drive-files.ts";
import { debugLog, messageOf } from "../../utils/logs.ts";
import type { TransferJob } from "../transfer-job.ts";
import { localPathKey } from "./local-paths.ts";
import type { PathPair, RemoteTree, Tree } from "./trees.ts";

const MAX_REMOTE_REMOVALS = 16;

/** Removes files and folders that the source does not have, and collects the failures. */
class Removals {
  readonly #job: TransferJob;
  readonly failures: string[] = [];
  removed = 0;

  constructor(job: TransferJob) {
    this.#job = job;
  }

  async attempt(extra: string, remove: (extra: string) => Promise<unknown>): Promise<void> {
    this.#job.signal.throwIfAborted();
    try {
      await remove(extra);
      this.removed += 1;
    } catch (error) {
      this.failures.push(`${extra}: ${textForUser(error)}`);
      debugLog("sftp", `mirror-${this.#job.spec.direction} 删除多余文件失败：${extra} ${messageOf(error)}`);
    }
  }

  finish(): string[] {
    debugLog("sftp", `mirror-${this.#job.spec.direction} 删除多余文件 ${this.removed} 个`);
    return this.failures;
  }
}

/** Call this at the end of a mirror: all files have been transferred, but the job fails if extras remain. */
export function assertExtrasRemoved(failures: string[]): void {
  if (failures.length === 0) return;
  throw coreFailure("镜像有 {} 个多余项目未能删除: {}", { values: [failures.length, failures.slice(0, 3).join(", ")] });
}

/** Deletes the remote files and folders that do not exist locally, and returns the failures. */
export async function removeRemoteExtras(
  job: TransferJob,
  source: Tree,
  target: RemoteTree,
  onProgress: (done: number, total: number) => void,
): Promise<string[]> {
  const { sessionId } = job.spec;
  const extrasOf = (present: PathPair[], wanted: PathPair[]) => {
    const kept = new Set(wanted.map(({ remotePath }) => remotePath));
    return present.map(({ remotePath }) => remotePath).filter((remotePath) => !kept.has(remotePath));
  };
  const removals = new Removals(job);
  // These entries are not deleted, because their names might lead to a path outside the folder.
  removals.failures.push(...target.refused.map(({ remotePath, error }) => `${remotePath}: ${error}`));

  const files = extrasOf([...target.files, ...target.others], source.files);
  let done = 0;
  await forEachConcurrently(files, MAX_REMOTE_REMOVALS, async (file) => {
    await removals.attempt(file, () => sshManager.sftpUnlink(sessionId, file));
    onProgress(++done, files.length);
  });
  const deepestFirst = extrasOf(target.dirs, source.dirs).reverse();
  for (const level of Map.groupBy(deepestFirst, (directory) => directory.split("/").length).values()) {
    await forEachConcurrently(level, MAX_REMOTE_REMOVALS, (directory) =>
      removals.attempt(directory, () => sshManager.sftpRmdir(sessionId, directory)),
    );
  }
  return removals.finish();
}

/** Moves the local files that do not exist on the server to the trash, and returns the failures. Keeps local links. */
export async function removeLocalExtras(job: TransferJob, source: RemoteTree): Promise<string[]> {
  const keysOf = (entries: PathPair[]) => new Set(entries.map(({ localPath }) => localPathKey(localPath)));
  const [keptFiles, keptDirs] = [keysOf(source.files), keysOf(source.dirs)];
  // The local counterpart of a remote link may be a file or a whole folder. Both are kept.
  const untouched = keysOf(source.others);
  for (const { localPath, remotePath } of source.refused) {
    untouched.add(localPathKey(path.join(localPath, path.posix.basename(remotePath))));
  }
  const removals = new Removals(job);

  async function clean(directory: string): Promise<void> {
    const entries = await readdir(directory, { withFileTypes: true }).catch((error) => {
      removals.failures.push(textForUser(error));
      return [];
    });
    for (const entry of entries) {
      const localPath = path.join(directory, entry.name);
      const key = localPathKey(localPath);
      if (untouched.has(key) || isManagedName(entry.name)) continue;
      if (entry.isFile() && !keptFiles.has(key)) await removals.attempt(localPath, trashItem);
      if (!entry.isDirectory()) continue;
      await clean(localPath);
      if (!keptDirs.has(key)) await removals.attempt(localPath, removeIfEmpty);
    }
  }
  await clean(path.resolve(job.spec.localPath));
  return removals.finish();
}

/** A folder may still contain links, which are kept, or files whose removal has failed and was reported. */
const removeIfEmpty = (directory: string) =>
  rmdir(directory).catch((error) => (error.code === "ENOTEMPTY" ? undefined : Promise.reject(error)));
