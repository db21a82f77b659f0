/*
 * The one way to change on a server what this program did not make. It holds these rules: a name that the user was not
 * asked about is never replaced, what has changed since he was asked is kept, only what was seen is deleted, and nothing
 * is deleted across the border of a mounted disk.
 *
 *   placeOnServer(sessionId, stagingPath, destinationPath, seen, known?)
 *       puts a finished staging file in place. `seen` is what lay there when the user decided: `null` for nothing,
 *       `{ size, mtime }` as SFTP reports them, or `undefined` if the caller has just asked for a replacement of
 *       whatever is there. A file that has come to a free name is not replaced: this fails as "target-changed", and the
 *       staging file stays. A file that has changed is replaced, but stays beside the new one, and this returns a
 *       sentence about that. After a lost link, either may be the file itself, whose answer was lost.
 *   showRemarkOf(sessionId, change)
 *       waits for a change, and shows the user the sentence that it may return.
 *   replacedFilesRemoved(sessionId)
 *       waits until nothing is left of the files that `placeOnServer` has replaced, which it does not wait for itself.
 *   moveOnServer(sessionId, oldPath, newPath, { policy?, seen?, signal? }?)
 *       renames a file or folder, or moves it to another disk, also into the place of another one.
 *   copyOnServer(sessionId, sourcePath, destinationPath, isRecursive, { policy?, seen?, signal? }?)
 *       copies a file or folder, also into the place of another one.
 *   takeSnapshot(sessionId, path)
 *       looks at what the user has just agreed to replace. Give the result as `seen` to a move or a copy that waits for
 *       its turn, and call its `forget` in the end.
 *   deleteOnServer(sessionId, paths, isFast?, signal?)
 *       deletes files, links, and folders with all they hold, and reports each path.
 *   deleteListedOnServer(sessionId, root, { files, folders }, { signal?, onDone? }?)
 *       deletes below `root` only these entries, as a mirror has listed them: a folder goes only if nothing is left in
 *       it.
 *   whileReading(sessionId, path, read)
 *       keeps what a copy or an archive reads from being deleted, moved or replaced by other operations.
 *   whileStaging(sessionId, path, work)
 *       keeps the directory in which a staging file is written from being deleted, moved or replaced by other operations.
 *
 *   renameToFreeName(sessionId, oldPath, wantedPath)
 *       gives something a name that nobody has yet, and returns it.
 *   whileTakingName(sessionId, newPath, rename)
 *       runs a rename of a caller's own that has to fail if the new path exists.
 *   keyOnServer(sessionId, path)
 *       names a path for queues in which changes to the same file wait for each other.
 *
 * A move and a copy may return a sentence that the user should read although they have succeeded. Staging files, and
 * whatever else has a name of our own, are no concern of this module.
 */
import "./changes/earlier-repairs.ts";

export { copyAttributes, mayHaveAttributes, mayHaveAttributesBeside } from "./changes/attributes.ts";
export { copyOnServer } from "./changes/copy.ts";
export { deleteOnServer } from "./changes/delete.ts";
export { deleteListedOnServer } from "./changes/delete-listed.ts";
export { keyOnServer, renameToFreeName, whileTakingName } from "./changes/free-name.ts";
export { fillAndMerge } from "./changes/merge.ts";
export { moveOnServer } from "./changes/move.ts";
export { placeOnServer, writeStagingFile } from "./changes/place.ts";
export { onRemark, replacedFilesRemoved, showRemarkOf } from "./changes/replaced-file.ts";
export { SHELL_FUNCTIONS } from "./changes/shell-functions.ts";
export { type ChangeOptions, type Snapshot, takeSnapshot } from "./changes/snapshot.ts";
export { untilIdle, whileReading, whileStaging } from "./changes/uses.ts";
