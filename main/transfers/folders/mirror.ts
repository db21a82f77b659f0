import path from "node:path";
import { coreFailure, textForUser } from "../../../bridge/error-kinds.ts";
import { trashItem } from "../../../desktop/system-files.ts";
import { deleteListedOnServer } from "../../sftp/remote-changes.ts";
import { isManagedName } from "../../sftp/staging.ts";
import { readdir } from "../../utils/drive-files.ts";
import { isMountPoint } from "../../utils/drives.ts";
import { removeEmptyFolder } from "../../utils/local-changes.ts";
import { debugLog, messageOf } from "../../utils/logs.ts";
import type { TransferJob } from "../transfer-job.ts";
import { ignoresCase, ignoresCaseOnServer, pathKey } from "./path-case.ts";
import type { PathPair, RemoteTree, Tree } from "./trees.ts";

/** Call this at the end of a mirror: all files have been transferred, but the job fails if extras remain. */
export function assertExtrasRemoved(failures: string[]): void {
  if (failures.length === 0) return;
  throw coreFailure("镜像有 {} 个多余项目未能删除: {}", { values: [failures.length, failures.slice(0, 3).join(", ")] });
}

/** An empty source may be a disk that is no longer mounted. */
const isEmptySource = () => coreFailure("源文件夹是空的，因此没有删除目标中的内容");

/** Deletes the remote files and folders that do not exist locally, and returns the failures. */
export async function removeRemoteExtras(
  { spec, signal }: TransferJob,
  source: Tree,
  target: RemoteTree,
  onProgress: (done: number, total: number) => void,
): Promise<string[]> {
  const findExtras = (isCaseIgnored: boolean) => {
    const keyOf = ({ remotePath }: PathPair) => pathKey(remotePath, isCaseIgnored);
    const extrasOf = <Entry extends PathPair>(present: Entry[], wanted: PathPair[]) => {
      const kept = new Set(wanted.map(keyOf));
      return present.filter((entry) => !kept.has(keyOf(entry))).map((entry) => ({ ...entry, path: entry.remotePath }));
    };
    // A link in the place of a wanted folder leads to that folder.
    const links = extrasOf(target.others, [...source.files, ...source.dirs]);
    const files = [...extrasOf(target.files, source.files), ...links];
    const folders = extrasOf(target.dirs, source.dirs).map(({ path }) => path);
    return { files, folders, total: files.length + folders.length };
  };
  let extras = findExtras(false);
  // The server is asked only where it matters.
  if (extras.total > findExtras(true).total && (await ignoresCaseOnServer(spec))) extras = findExtras(true);
  if (extras.total > 0 && source.files.length + source.dirs.length === 0) throw isEmptySource();
  let done = 0;
  const onDone = () => onProgress(++done, extras.total);
  const { failed } = await deleteListedOnServer(spec.sessionId, spec.remotePath, extras, { signal, onDone });
  debugLog("sftp", `mirror-upload 删除多余文件 ${extras.total - failed.length} 个`);
  // Refused entries are not deleted, because their names might lead to a path outside the folder.
  const refused = target.refused.map(({ remotePath, error }) => ({ path: remotePath, error }));
  return [...refused, ...failed].map(({ path, error }) => `${path}: ${error}`);
}

/** Moves the local files that do not exist on the server to the trash, and returns the failures. Keeps local links. */
export async function removeLocalExtras({ spec, signal }: TransferJob, source: RemoteTree): Promise<string[]> {
  const isCaseIgnored = await ignoresCase(spec.localPath);
  const keyOf = (localPath: string) => pathKey(localPath, isCaseIgnored);
  const keysOf = (entries: PathPair[]) => new Set(entries.map(({ localPath }) => keyOf(localPath)));
  const [keptFiles, keptDirs] = [keysOf(source.files), keysOf(source.dirs)];
  // The local counterpart of a remote link may be a file or a whole folder. Both are kept.
  const untouched = keysOf(source.others);
  for (const { localPath, remotePath } of source.refused) {
    untouched.add(keyOf(path.join(localPath, path.posix.basename(remotePath))));
  }
  const isSourceEmpty = [source.files, source.dirs, source.others, source.refused].every(({ length }) => length === 0);
  const failures: string[] = [];
  let removed = 0;

  async function attempt(extra: string, remove: (extra: string) => Promise<unknown>): Promise<void> {
    signal.throwIfAborted();
    try {
      await remove(extra);
      removed += 1;
    } catch (error) {
      failures.push(`${extra}: ${textForUser(error)}`);
      debugLog("sftp", `mirror-download 删除多余文件失败：${extra} ${messageOf(error)}`);
    }
  }

  async function clean(directory: string, isOnOtherDisk: boolean): Promise<void> {
    const entries = await readdir(directory, { withFileTypes: true }).catch((error) => {
      failures.push(textForUser(error));
      return [];
    });
    if (isSourceEmpty && entries.length > 0) throw isEmptySource();
    for (const entry of entries) {
      const localPath = path.join(directory, entry.name);
      const key = keyOf(localPath);
      if (untouched.has(key) || isManagedName(entry.name)) continue;
      if (entry.isFile() && !keptFiles.has(key)) await attempt(localPath, isOnOtherDisk ? refuse : trashItem);
      if (!entry.isDirectory()) continue;
      const isOnOther = isOnOtherDisk || (await isMountPoint(localPath));
      await clean(localPath, isOnOther);
      // It may still contain links, which are kept, or files whose removal has failed and was reported.
      if (!keptDirs.has(key)) await attempt(localPath, isOnOther ? refuse : removeEmptyFolder);
    }
  }
  await clean(path.resolve(spec.localPath), false);
  debugLog("sftp", `mirror-download 删除多余文件 ${removed} 个`);
  return failures;
}

/** The user has agreed to lose what is in the folder, but hardly what is on a disk that is mounted in it. */
async function refuse(): Promise<never> {
  throw coreFailure("位于另一个磁盘上，未删除");
}
