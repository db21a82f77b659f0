import { kindOf, textForUser } from "../../../bridge/error-kinds.ts";
import type { PathsResult } from "../../../bridge/records/transfers.ts";
import { sshManager } from "../../ssh/manager.ts";
import { forEachConcurrently } from "../../utils/concurrently.ts";

const MAX_REMOVALS = 16;

export interface ListedEntries {
  /** Also links and whatever else is no folder. */
  files: readonly string[];
  folders: readonly string[];
}

/**
 * Deletes only the given entries below `root`: the files first, and then the folders from the deepest up, of which
 * those go that are empty by then.
 */
export async function deleteListedOnServer(
  sessionId: string,
  _root: string,
  { files, folders }: ListedEntries,
  { signal, onDone }: { signal?: AbortSignal; onDone?(path: string): void } = {},
): Promise<PathsResult> {
  const result: PathsResult = { succeeded: [], failed: [] };
  const deleteAll = (paths: readonly string[], remove: (sessionId: string, path: string) => Promise<unknown>) =>
    forEachConcurrently(paths, MAX_REMOVALS, async (path) => {
      signal?.throwIfAborted();
      try {
        await remove(sessionId, path);
        result.succeeded.push(path);
      } catch (error) {
        result.failed.push({ path, error: textForUser(error), kind: kindOf(error) });
      }
      onDone?.(path);
    });
  await deleteAll(files, sshManager.sftpUnlink);
  const byDepth = Map.groupBy(folders, (folder) => folder.split("/").length);
  for (const [, level] of [...byDepth].sort(([one], [other]) => other - one)) {
    await deleteAll(level, sshManager.sftpRmdir);
  }
  return result;
}
