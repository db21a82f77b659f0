/*
 * The one way to change on a server what this program did not make. It holds these rules: a name that the user was not
 * asked about is never replaced, only what was seen is deleted, and nothing is deleted across the border of a mounted
 * disk.
 *
 *   placeOnServer(sessionId, stagingPath, destinationPath, seen, known?)
 *       puts a finished staging file in place. `seen` is what lay there when the user decided: `null` for nothing,
 *       `{ size, mtime }` as SFTP reports them, or `undefined` if the caller has just asked for a replacement of
 *       whatever is there. If something else lies there, this fails as "target-changed", and the staging file stays.
 *       `sftpLstat` then tells what it is. After a lost link it may be the file itself, whose answer was lost.
 *   replaceOnServer(sessionId, sourcePath, destinationPath, destination)
 *       moves a file or folder into the place of another one of its kind, which is gone afterwards.
 *   moveOnServer(sessionId, oldPath, newPath, policy?)
 *       renames a file or folder, or moves it to another disk.
 *   deleteOnServer(sessionId, paths)
 *       deletes files, links, and folders with all they hold, and reports each path.
 *   deleteListedOnServer(sessionId, root, { files, folders }, { signal?, onDone? }?)
 *       deletes below `root` only these entries, as a mirror has listed them: a folder goes only if nothing is left in
 *       it.
 *
 * Staging files, and whatever else has a name of our own, are no concern of this module.
 */
import { coreFailure, kindOf, textForUser } from "../../bridge/error-kinds.ts";
import type { PathsResult, SeenTarget } from "../../bridge/records/transfers.ts";
import { sshManager } from "../ssh/manager.ts";
import type { SftpAttrs, Uploaded } from "../ssh/protocol.ts";
import { forEachConcurrently } from "../utils/concurrently.ts";
import { deletePaths } from "./delete.ts";
import { isSftpPathNotFoundError } from "./path-info.ts";
import { commitRemoteStagingFile } from "./replace.ts";

export { rename as moveOnServer } from "./rename-and-copy.ts";
export { replaceRemotePath as replaceOnServer, writeStagingFile } from "./replace.ts";

const MAX_REMOVALS = 16;

export interface ListedEntries {
  /** Also links and whatever else is no folder. */
  files: readonly string[];
  folders: readonly string[];
}

export async function placeOnServer(
  sessionId: string,
  stagingPath: string,
  destinationPath: string,
  seen: SeenTarget | undefined,
  known: Uploaded = {},
): Promise<void> {
  if (seen === null) return sshManager.sftpRename(sessionId, stagingPath, destinationPath);
  if (seen === undefined) return commitRemoteStagingFile(sessionId, stagingPath, destinationPath, known);
  const [replaced, staged] = await Promise.all([
    known.replaced === undefined ? lookAt(sessionId, destinationPath) : known.replaced,
    known.staged ?? sshManager.sftpLstat(sessionId, stagingPath),
  ]);
  // Nothing is lost by taking a name that has become free.
  if (replaced === null) return sshManager.sftpRename(sessionId, stagingPath, destinationPath);
  if (replaced.size !== seen.size || replaced.mtime !== seen.mtime) {
    throw coreFailure("目标在此期间已被更改，未覆盖: {}", { values: [destinationPath], kind: "target-changed" });
  }
  await commitRemoteStagingFile(sessionId, stagingPath, destinationPath, { staged, replaced });
}

/** Returns null if nothing lies there. */
const lookAt = (sessionId: string, path: string): Promise<SftpAttrs | null> =>
  sshManager.sftpLstat(sessionId, path).catch((error) => {
    if (isSftpPathNotFoundError(error)) return null;
    throw error;
  });

export const deleteOnServer = (sessionId: string, paths: string[]): Promise<PathsResult> =>
  deletePaths(sessionId, paths, true);

/** Deletes the files first, and then the folders from the deepest up. */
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
