import { readableNames } from "../../../bridge/remote-names.ts";
import { basename, getParentPath, joinSftpPath } from "../../remote-fs/paths.ts";
import { listingKey } from "../../state/remote-files.ts";
import { doWork } from "../../state/server-work.ts";
import { acceptTypedName, isUnedited } from "./names.ts";
import { rememberPlace } from "./show-changes.ts";

interface Renaming {
  newPath: string;
  isRenamed: Promise<boolean>;
}

/** The running renames, by session and old path. Until a far server has answered, the views show the old name. */
const underWay = new Map<string, Renaming>();

export const renamingOf = (sessionId: string, path: string): Renaming | undefined =>
  underWay.get(listingKey(sessionId, path));

/** Gives an entry the name that was typed into its field. An unchanged name does nothing. */
export async function submitRename(sessionId: string, oldPath: string, typedName: string): Promise<void> {
  const oldName = basename(oldPath);
  const newName = typedName.trim();
  if (newName === oldName || isUnedited(typedName, readableNames(oldName)) || !acceptTypedName(newName)) return;

  const newPath = joinSftpPath(getParentPath(oldPath), newName);
  const goTo = rememberPlace(sessionId);
  const renaming = doWork(sessionId, { kind: "rename" }, [{ path: oldPath, target: newPath }]);
  const isRenamed = renaming.then((result) => (result?.succeeded.length ?? 0) > 0);
  const key = listingKey(sessionId, oldPath);
  underWay.set(key, { newPath, isRenamed });
  const isDone = await isRenamed;
  underWay.delete(key);
  if (isDone) goTo(newPath);
}
