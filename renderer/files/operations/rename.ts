import { basename, getParentPath, joinSftpPath } from "../../remote-fs/paths.ts";
import { notify } from "../../state/notify.ts";
import { listingKey } from "../../state/remote-files.ts";
import { t } from "../../texts/index.ts";
import { acceptTypedName, isUnedited } from "./names.ts";
import { confirmChange, notifyRemark } from "./outcomes.ts";
import { reloadDirectories, rememberPlace, showMoved } from "./show-changes.ts";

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
  if (newName === oldName || isUnedited(typedName, oldName) || !acceptTypedName(newName)) return;

  const directory = getParentPath(oldPath);
  const newPath = joinSftpPath(directory, newName);
  const goTo = rememberPlace(sessionId);
  const isRenamed = confirmChange(sessionId, {
    directory,
    runningText: t("sftp.renaming", { name: oldName }),
    request: window.zyravik.sftp.rename(sessionId, oldPath, newPath).then(notifyRemark),
    outcomeOf: (listed) => {
      if (listed.has(newPath) === listed.has(oldPath)) return "unknown";
      return listed.has(newPath) ? "applied" : "not-applied";
    },
    failureText: "sftp.renameFailed",
  });
  const key = listingKey(sessionId, oldPath);
  underWay.set(key, { newPath, isRenamed });
  const isDone = await isRenamed;
  underWay.delete(key);
  if (!isDone) return;
  showMoved(sessionId, oldPath, newPath);
  goTo(newPath);
  notify("success", t("sftp.renameSuccess"));
  await reloadDirectories(sessionId, [directory]);
}
