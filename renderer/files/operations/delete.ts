import type { PathsResult } from "../../../bridge/records/transfers.ts";
import { getActiveSessionId, getCurrentPath, isConnected } from "../../remote-fs/active-session.ts";
import { basename, getParentPath } from "../../remote-fs/paths.ts";
import { notify, notifyFailure, notifyWhile } from "../../state/notify.ts";
import { countChange } from "../../state/running-changes.ts";
import { useSftpStore } from "../../state/sftp-store.ts";
import { translateCoreFailure } from "../../texts/core-failure.ts";
import { t } from "../../texts/index.ts";
import { useSearchStore } from "../search.ts";
import { onlyShown } from "../shown-files.ts";
import { listRemotePaths, requestForPaths } from "./outcomes.ts";
import { ask } from "./questions.ts";
import { renamingOf } from "./rename.ts";
import { distrustListings, isWithin, parentsOf, reloadDirectories, showRemoved } from "./show-changes.ts";

export async function deletePaths(sessionId: string, shownPaths: readonly string[]): Promise<void> {
  const directory = getCurrentPath(sessionId);
  const renamings = shownPaths.map((path) => renamingOf(sessionId, path));
  const paths = shownPaths.map((path, index) => renamings[index]?.newPath ?? path);
  const [path = "", ...others] = paths;
  const message =
    others.length === 0
      ? // Hits of one name may come from several folders.
        t("sftp.confirmDeleteItem", { name: useSearchStore.getState().searchResults ? path : basename(path) })
      : t("sftp.confirmDeleteItems", { count: paths.length });
  if (!(await ask.confirm({ title: t("sftp.deleteConfirm"), message, danger: true }))) return;
  // After a rename that failed, the new name may be that of another file.
  const areRenamed = await Promise.all(renamings.map((renaming) => renaming?.isRenamed ?? true));
  if (areRenamed.includes(false)) return;

  const wasConnected = isConnected(sessionId);
  const stop = new AbortController();
  stop.signal.addEventListener("abort", () => window.zyravik.sftp.cancelDelete(sessionId));
  const deletion = requestForPaths(
    paths,
    (batch) => window.zyravik.sftp.delete(sessionId, batch, true),
    stop.signal,
  ).then((result) => recheckUnanswered(sessionId, result, wasConnected));
  const running = t("sftp.deletingItems", { count: paths.length });
  const { succeeded, failed, isCertain } = await notifyWhile(running, countChange(sessionId, deletion), () =>
    stop.abort(),
  );
  const hasMovedOn = getCurrentPath(sessionId) !== directory;
  const failedPaths = failed.map(({ path }) => path);
  void showRemoved(sessionId, succeeded);
  // A directory that could not be deleted may have lost much of what it held.
  distrustListings(sessionId, failedPaths);
  if (!hasMovedOn && sessionId === getActiveSessionId()) {
    useSftpStore.getState().setSelectedFiles(sessionId, onlyShown(failedPaths));
  }

  if (succeeded.length > 0) notify("success", t("sftp.deleteItems", { count: succeeded.length }));
  if (stop.signal.aborted) notify("info", t("sftp.deleteCancelled"));
  else if (!isCertain) notify("warning", t("sftp.writeOutcomeUnknown"));
  else if (failed[0]) {
    const items = t("sftp.itemCount", { count: failed.length });
    const [{ path, error }] = failed;
    const reason = translateCoreFailure(error);
    notifyFailure("sftp.deleteFailed", hasMovedOn ? items : t("sftp.firstFailure", { items, path, reason }));
  }
  const currentPath = getCurrentPath(sessionId);
  const isCurrentAffected = failedPaths.some((path) => isWithin(currentPath, path));
  await reloadDirectories(sessionId, [...parentsOf(paths), ...(isCurrentAffected ? [currentPath] : [])]);
}

/**
 * The server finishes what it has begun, also when nobody waits for the answer any more. A path was deleted after all
 * when its directory does not list it.
 */
async function recheckUnanswered(sessionId: string, { succeeded, failed }: PathsResult, wasConnected: boolean) {
  const isUnanswered = ({ kind }: PathsResult["failed"][number]) =>
    kind === "timeout" || (wasConnected && kind === "session-unavailable");
  const unanswered = failed.filter(isUnanswered).map(({ path }) => path);
  const listings = new Map<string, Set<string> | null>();
  for (const parent of parentsOf(unanswered)) listings.set(parent, await listRemotePaths(sessionId, parent));
  const gone = new Set(unanswered.filter((path) => listings.get(getParentPath(path))?.has(path) === false));
  return {
    succeeded: [...succeeded, ...gone],
    failed: failed.filter(({ path }) => !gone.has(path)),
    isCertain: listings.values().every((listed) => listed !== null),
  };
}
