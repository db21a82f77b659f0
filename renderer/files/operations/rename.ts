import { basename, getParentPath, joinSftpPath } from "../../remote-fs/paths.ts";
import { notify } from "../../state/notify.ts";
import { listingKey } from "../../state/remote-files.ts";
import { t } from "../../texts/index.ts";
import { acceptTypedName, isUnedited } from "./names.ts";
import { confirmChange } from "./outcomes.ts";
import { reloadDirectories, rememberPlace, showMoved } from "./show-changes.ts";

/** For the renames under way, by session and old path: where the entry is when they have ended. */
const renames = new Map<string, Promise<string>>();

/** While a far server still renames an entry, the views show its old name. */
export const pathAfterRename = async (sessionId: string, path: string): Promise<string> =>
  renames.get(listingKey(sessionId, path)) ?? path;

/** Gives an entry the name that was typed into its field. An unchanged name does nothing. */
export async function submitRename(sessionId: string, oldPath: string, typedName: string): Promise<void> {
  const oldName = basename(oldPath);
  const newName = typedName.trim();
  if (newName === oldName || isUnedited(typedName, oldName) || !acceptTypedName(newName)) return;

  const directory = getParentPath(oldPath);
  const newPath = joinSftpPath(directory, newName);
  const goTo = rememberPlace(sessionId);
  const renaming = confirmChange(sessionId, {
    directory,
    runningText: t("sftp.renaming", { name: oldName }),
    request: window.zyravik.sftp.rename(sessionId, oldPath, newPath),
    outcomeOf: (listed) => {
      if (listed.has(newPath) === listed.has(oldPath)) return "unknown";
      return listed.has(newPath) ? "applied" : "not-applied";
    },
    failureText: "sftp.renameFailed",
  });
  const key = listingKey(sessionId, oldPath);
  renames.set(
    key,
    renaming.then((isRenamed) => (isRenamed ? newPath : oldPath)),
  );
  const isRenamed = await renaming;
  renames.delete(key);
  if (!isRenamed) return;
  showMoved(sessionId, oldPath, newPath);
  goTo(newPath);
  notify("success", t("sftp.renameSuccess"));
  await reloadDirectories(sessionId, [directory]);
}
