import { getCurrentPath } from "../../remote-fs/active-session.ts";
import { notify, notifyWhile } from "../../state/notify.ts";
import { countChange } from "../../state/running-changes.ts";
import { t } from "../../texts/index.ts";
import { copyEntry, findFreePathBeside } from "./copy-entry.ts";
import { makeArchiveName, makeDupName } from "./names.ts";
import { forEachPath, notifyFailures } from "./outcomes.ts";
import { parentsOf, reloadDirectories } from "./show-changes.ts";

export async function duplicate(sessionId: string, paths: readonly string[]): Promise<void> {
  const { succeeded, failed } = await notifyWhile(
    t("sftp.copyingItems", { count: paths.length }),
    countChange(
      sessionId,
      forEachPath(paths, async (path) =>
        copyEntry(sessionId, path, await findFreePathBeside(sessionId, path, makeDupName), "error"),
      ),
    ),
  );
  notifyFailures("sftp.duplicateFailed", failed);
  if (succeeded.length > 0) notify("success", `${t("sftp.duplicateCreated")} ${succeeded.length}`);
  await reloadDirectories(sessionId, parentsOf(succeeded));
}

/** Packs each entry into an archive beside it. */
export async function compress(sessionId: string, paths: readonly string[]): Promise<void> {
  const { succeeded, failed } = await notifyWhile(
    t("sftp.compressingItems", { count: paths.length }),
    countChange(
      sessionId,
      forEachPath(paths, (path) => createArchive(sessionId, path)),
    ),
  );
  await reloadDirectories(sessionId, [getCurrentPath(sessionId), ...parentsOf(paths)]);
  notifyFailures("sftp.compressFailed", failed);
  if (succeeded.length > 0) notify("success", `${t("sftp.compressed")} ${succeeded.length}`);
}

const createArchive = async (sessionId: string, path: string): Promise<void> =>
  window.zyravik.sftp.createArchive(sessionId, path, await findFreePathBeside(sessionId, path, makeArchiveName));
