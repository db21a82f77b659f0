import path from "node:path/posix";
import { coreFailure } from "../../../bridge/error-kinds.ts";
import type { FileVersion, PathsResult } from "../../../bridge/records/transfers.ts";
import { sshManager } from "../../ssh/manager.ts";
import { forEachConcurrently } from "../../utils/concurrently.ts";
import { failureFor } from "../many-paths.ts";
import { isMounted, isMountPoint } from "./delete.ts";
import { isWithin } from "./uses.ts";

const MAX_REMOVALS = 16;

interface ListedFile extends Partial<FileVersion> {
  path: string;
}

interface ListedEntries {
  /** Also links and whatever else is no folder, which have no version. */
  files: readonly ListedFile[];
  folders: readonly string[];
}

/**
 * Deletes only the given entries below `root`: the files first, of which those go that are still as they were listed, and
 * then the folders from the deepest up, of which those go that are empty by then. What is on a disk that is mounted below
 * `root` stays.
 */
export async function deleteListedOnServer(
  sessionId: string,
  root: string,
  { files, folders }: ListedEntries,
  { signal, onDone }: { signal?: AbortSignal; onDone?(path: string): void } = {},
): Promise<PathsResult> {
  /** The mount point between `root` and each directory, if there is one. */
  const mounts = new Map<string, Promise<string | undefined>>([[path.normalize(root), Promise.resolve(undefined)]]);
  const findMount = (directory: string): Promise<string | undefined> => {
    const known = mounts.get(directory);
    if (known !== undefined) return known;
    const isBelow = directory !== "/" && isWithin(directory, root);
    const found = Promise.all([
      isBelow && isMountPoint(sessionId, directory),
      isBelow ? findMount(path.dirname(directory)) : undefined,
    ]).then(([isHere, above]) => above ?? (isHere ? directory : undefined));
    mounts.set(directory, found);
    return found;
  };

  const result: PathsResult = { succeeded: [], failed: [] };
  const deleteAll = (paths: readonly string[], remove: (sessionId: string, path: string) => Promise<unknown>) =>
    forEachConcurrently(paths, MAX_REMOVALS, async (target) => {
      signal?.throwIfAborted();
      try {
        const mount = await findMount(path.dirname(path.normalize(target)));
        if (mount) throw isMounted(mount);
        await remove(sessionId, target);
        result.succeeded.push(target);
      } catch (error) {
        result.failed.push(failureFor(target, error));
      }
      onDone?.(target);
    });
  const versions = new Map(files.map((file) => [file.path, file]));
  await deleteAll([...versions.keys()], async (_, file) => {
    const { size, mtime } = versions.get(file) ?? {};
    const present = size === undefined ? undefined : await sshManager.sftpLstat(sessionId, file);
    if (present && (present.size !== size || present.mtime !== mtime)) {
      throw coreFailure("其间有变化，未删除: {}", { values: [file] });
    }
    await sshManager.sftpUnlink(sessionId, file);
  });
  const byDepth = Map.groupBy(folders, (folder) => folder.split("/").length);
  for (const [, level] of [...byDepth].sort(([one], [other]) => other - one)) {
    await deleteAll(level, sshManager.sftpRmdir);
  }
  return result;
}
