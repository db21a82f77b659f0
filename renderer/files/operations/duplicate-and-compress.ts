import { getCurrentPath } from "../../remote-fs/active-session.ts";
import { notify, notifyWhile } from "../../state/notify.ts";
import { countChange } from "../../state/running-changes.ts";
import { t } from "../../texts/index.ts";
import { runBatch } from "./batches.ts";
import { copyEntry, findFreePathBeside } from "./copy-entry.ts";
import { makeArchiveName, makeDupName } from "./names.ts";
import { notifyFailures } from "./outcomes.ts";
import { parentsOf, reloadDirectories } from "./show-changes.ts";

export async function duplicate(sessionId: string, paths: readonly string[]): Promise<void> {
  const { succeeded, failed } = await notifyWhile(
    t("sftp.copyingItems", { count: paths.length }),
    countChange(
      sessionId,
      runBatch(sessionId, { kind: "duplicate", paths }, async (path, begin) =>
        copyEntry(sessionId, path, await findFreePathBeside(sessionId, path, makeDupName), "error", begin),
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
      runBatch(sessionId, { kind: "compress", paths }, async (path, begin) => {
        const archivePath = await findFreePathBeside(sessionId, path, makeArchiveName);
        await begin(() => window.zyravik.sftp.createArchive(sessionId, path, archivePath));
      }),
    ),
  );
  await reloadDirectories(sessionId, [getCurrentPath(sessionId), ...parentsOf(paths)]);
  notifyFailures("sftp.compressFailed", failed);
  if (succeeded.length > 0) notify("success", `${t("sftp.compressed")} ${succeeded.length}`);
}
