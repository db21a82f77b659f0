import { notifyFailures } from "../files/operations/outcomes.ts";
import { parentsOf, reloadDirectories } from "../files/operations/show-changes.ts";
import { getCurrentPath } from "../remote-fs/active-session.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { notify, notifyWhile } from "../state/notify.ts";
import { countChange, countRunningChanges } from "../state/running-changes.ts";
import { findSessionTab } from "../state/tabs.ts";
import { t } from "../texts/index.ts";

/**
 * Takes over the changes to a server's files that another page has begun: the user is asked before they are cut off, and
 * learns here how they end.
 */
export async function takeOverChanges(sessionId: string): Promise<void> {
  // The tab has come back to the page that began them.
  if (countRunningChanges(sessionId) > 0) return;
  const changes = countChange(sessionId, window.zyravik.sftp.awaitChanges(sessionId));
  const { succeeded, failed } = await notifyWhile(t("sftp.changesRunning"), changes);
  if (!findSessionTab(useConnectionStore.getState(), sessionId)) return;
  notifyFailures("sftp.changesFailed", failed);
  if (succeeded.length > 0) notify("success", t("sftp.changesDone", { count: succeeded.length }));
  const changed = [...succeeded, ...failed.map(({ path }) => path)];
  if (changed.length > 0) await reloadDirectories(sessionId, [getCurrentPath(sessionId), ...parentsOf(changed)]);
}
