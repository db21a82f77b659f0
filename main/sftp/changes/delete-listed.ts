import path from "node:path/posix";
import type { PathsResult } from "../../../bridge/records/transfers.ts";
import { sshManager } from "../../ssh/manager.ts";
import { forEachConcurrently } from "../../utils/concurrently.ts";
import { failureFor } from "../many-paths.ts";
import { isMounted, isMountPoint } from "./delete.ts";
import { isWithin } from "./uses.ts";

const MAX_REMOVALS = 16;

interface ListedEntries {
  /** Also links and whatever else is no folder. */
  files: readonly string[];
  folders: readonly string[];
}

/**
 * Deletes only the given entries below `root`: the files first, and then the folders from the deepest up, of which
 * those go that are empty by then. What is on a disk that is mounted below `root` stays.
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
  await deleteAll(files, sshManager.sftpUnlink);
  const byDepth = Map.groupBy(folders, (folder) => folder.split("/").length);
  for (const [, level] of [...byDepth].sort(([one], [other]) => other - one)) {
    await deleteAll(level, sshManager.sftpRmdir);
  }
  return result;
}
