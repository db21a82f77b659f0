import type { PathsResult, RemoteFileEntry } from "../../../bridge/records/transfers.ts";
import { getActiveSessionId } from "../../remote-fs/active-session.ts";
import { notify, notifyFailure, notifyWhile } from "../../state/notify.ts";
import { t } from "../../texts/index.ts";
import { type ChmodRequest, useFileDialogStore } from "./dialog-store.ts";
import { notifyFailures, requestForPaths, whyOf } from "./outcomes.ts";
import { ask } from "./questions.ts";
import { distrustListings, reloadEntries } from "./show-changes.ts";

export async function openChmodDialog(
  sessionId: string,
  paths: readonly string[],
  entry: RemoteFileEntry,
): Promise<void> {
  const open = (permissions: string) => useFileDialogStore.setState({ chmodDialog: { sessionId, paths, permissions } });
  if (paths.length > 1) return open("----------");
  if (entry.type !== "symlink") return open(entry.permissions || "-rwxr-xr-x");
  try {
    // What is changed is the file that the link leads to.
    const { permissions } = await window.zyravik.sftp.stat(sessionId, entry.path);
    if (sessionId === getActiveSessionId()) open(permissions);
  } catch (error) {
    notifyFailure("sftp.getPropertyFailed", error);
  }
}

export async function applyChmod(
  { sessionId, paths }: ChmodRequest,
  mode: string,
  isRecursive: boolean,
): Promise<void> {
  const running = t("sftp.changingPermissions", { count: paths.length });
  const result = await changeInBackground(paths, running, (batch) =>
    window.zyravik.sftp.chmodAll(sessionId, batch, mode, isRecursive),
  );
  if (isRecursive) distrustListings(sessionId, paths);
  await reloadEntries(sessionId, paths);
  if (!result) return;
  const { succeeded, failed } = result;
  const message = t("sftp.permissionModified", { mode });
  if (failed.length === 0) return notify("success", message);
  const counts = { message, success: succeeded.length, failed: failed.length };
  notify(succeeded.length > 0 ? "warning" : "error", t("sftp.batchResult", counts) + whyOf(failed));
}

export async function changeOwner(sessionId: string, paths: readonly string[]): Promise<void> {
  const owner = await ask.prompt(t("sftp.inputOwnerGroup"));
  if (!owner) return;
  const running = t("sftp.changingOwner", { count: paths.length });
  const result = await changeInBackground(paths, running, (batch) =>
    window.zyravik.sftp.chownAll(sessionId, batch, owner),
  );
  await reloadEntries(sessionId, paths);
  if (!result) return;
  notifyFailures("sftp.changeOwnerFailed", result.failed);
  if (result.succeeded.length > 0) notify("success", t("sftp.ownerChanged"));
}

/**
 * Lets the user go on meanwhile, and stop it. Whoever stops it does not wait for a server that hangs, and the result is
 * then undefined: nobody knows how much the server has changed.
 */
async function changeInBackground(
  paths: readonly string[],
  runningText: string,
  request: (paths: string[]) => Promise<PathsResult>,
): Promise<PathsResult | undefined> {
  const stop = new AbortController();
  const stopped = new Promise<undefined>((resolve) => {
    stop.signal.addEventListener("abort", () => resolve(undefined));
  });
  const change = requestForPaths(paths, request, stop.signal);
  const result = await notifyWhile(runningText, Promise.race([change, stopped]), () => stop.abort());
  if (!result) notify("warning", t("sftp.writeOutcomeUnknown"));
  return result;
}
