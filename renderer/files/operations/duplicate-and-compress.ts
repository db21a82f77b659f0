import { IS_ONLY_CHANGED, shellQuote } from "../../../bridge/shell-quote.ts";
import { getCurrentPath } from "../../remote-fs/active-session.ts";
import { basename, getParentPath } from "../../remote-fs/paths.ts";
import { remoteTargetExists } from "../../remote-fs/remote-target.ts";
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

const PACKED = "zyravik-packed";

async function createArchive(sessionId: string, path: string): Promise<void> {
  const archivePath = await findFreePathBeside(sessionId, path, makeArchiveName);
  const archive = shellQuote(archivePath);
  const pack = `( tar -czf ${archive} -- ${shellQuote(basename(path))} || ${IS_ONLY_CHANGED} )`;
  // Half an archive, as a full disk leaves it, would look like a whole one.
  const discard = `{ rm -f -- ${archive}; false; }`;
  // The request also succeeds when the command fails without a word, or the session is lost.
  const output = await window.zyravik.ssh.exec(
    sessionId,
    `cd ${shellQuote(getParentPath(path))} && { ${pack} || ${discard}; } && echo ${PACKED}`,
    true,
  );
  const isWhole = output.includes(PACKED) && (await remoteTargetExists(sessionId, archivePath));
  if (!isWhole) throw new Error(t("sftp.compressFailed"));
}
