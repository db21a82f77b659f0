import type { RemoteFileEntry } from "../../../bridge/records/transfers.ts";
import { notify, notifyWhile } from "../../state/notify.ts";
import { t } from "../../texts/index.ts";
import { type ChmodRequest, closeFileDialogs, useFileDialogStore } from "./dialog-store.ts";
import { notifyFailures, requestForPaths, whyOf } from "./outcomes.ts";
import { ask } from "./questions.ts";
import { distrustListings, reloadEntries } from "./show-changes.ts";

export function openChmodDialog(sessionId: string, paths: readonly string[], entry: RemoteFileEntry): void {
  const permissions = paths.length > 1 ? "----------" : entry.permissions || "-rwxr-xr-x";
  useFileDialogStore.setState({ chmodDialog: { sessionId, paths, permissions } });
}

/** The dialog closes only when the list shows the new permissions. */
export async function applyChmod(request: ChmodRequest, mode: string, isRecursive: boolean): Promise<void> {
  const { sessionId, paths } = request;
  const { succeeded, failed } = await requestForPaths(paths, (batch) =>
    window.zyravik.sftp.chmodAll(sessionId, batch, mode, isRecursive),
  );
  if (isRecursive) distrustListings(sessionId, paths);
  await reloadEntries(sessionId, paths);
  if (useFileDialogStore.getState().chmodDialog === request) closeFileDialogs();

  const message = t("sftp.permissionModified", { mode });
  if (failed.length === 0) return notify("success", message);
  const counts = { message, success: succeeded.length, failed: failed.length };
  notify(succeeded.length > 0 ? "warning" : "error", t("sftp.batchResult", counts) + whyOf(failed));
}

export async function changeOwner(sessionId: string, paths: readonly string[]): Promise<void> {
  const owner = await ask.prompt(t("sftp.inputOwnerGroup"));
  if (!owner) return;
  const stop = new AbortController();
  const change = requestForPaths(paths, (batch) => window.zyravik.sftp.chownAll(sessionId, batch, owner), stop.signal);
  const running = t("sftp.changingOwner", { count: paths.length });
  const { succeeded, failed } = await notifyWhile(running, change, () => stop.abort());
  await reloadEntries(sessionId, paths);
  notifyFailures("sftp.changeOwnerFailed", failed);
  if (succeeded.length > 0) notify("success", t("sftp.ownerChanged"));
}
