import type { ConflictPolicy, RemotePathInfo, TransferItem } from "../../bridge/records/transfers.ts";
import { getCurrentPath, isConnected } from "../remote-fs/active-session.ts";
import { hasListing } from "../remote-fs/listings.ts";
import { loadDirForSession } from "../remote-fs/load-directory.ts";
import { getParentPath, joinSftpPath } from "../remote-fs/paths.ts";
import { remotePathExists } from "../remote-fs/remote-target.ts";
import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { t } from "../texts/index.ts";
import { localBasename } from "./local-paths.ts";
import { askConflictPolicy } from "./questions.ts";
import { addQueuedRow, countOutcomes, isOfSameConnection, settleRow, unfinishedRows } from "./rows.ts";

const CONFLICT_CHECK_TIMEOUT_MS = 5000;

/** Lets the user choose files, and uploads them. */
export function pickAndUploadFiles(sessionId: string, directory: string): void {
  // In the document, because the bridge learns the files' paths from the events that pass through it.
  const picker = Object.assign(document.createElement("input"), { type: "file", multiple: true, hidden: true });
  picker.addEventListener("cancel", () => picker.remove());
  picker.addEventListener("change", () => {
    void uploadLocalFiles(sessionId, [...(picker.files ?? [])], directory);
    picker.remove();
  });
  document.body.append(picker);
  picker.click();
}

export function uploadDroppedItems(sessionId: string, { files, items }: DataTransfer): Promise<void> {
  const directoryFlags = [...items]
    .filter(({ kind }) => kind === "file")
    .map((item) => item.webkitGetAsEntry()?.isDirectory === true);
  return uploadLocalFiles(sessionId, [...files], getCurrentPath(sessionId), directoryFlags);
}

export async function uploadLocalFiles(
  sessionId: string,
  files: readonly File[],
  directory: string,
  directoryFlags: readonly boolean[] = [],
): Promise<void> {
  const requests = files.flatMap((file, index) => {
    const localPath = window.zyravik.system.getPathForFile(file);
    if (localPath) return { file, localPath, isDirectory: directoryFlags[index] === true };
    notify("error", t("sftp.localPathFailed", { name: file.name }));
    return [];
  });

  const uploads: { row: TransferItem; policy: ConflictPolicy }[] = [];
  for (const { file, localPath, isDirectory } of requests) {
    const row = addQueuedRow({
      sessionId,
      localPath,
      remotePath: joinSftpPath(directory, file.name),
      filename: file.name,
      size: isDirectory ? 0 : file.size,
      direction: "upload",
      entryType: isDirectory ? "directory" : "file",
    });
    const policy = await resolveUploadConflict(sessionId, row.remotePath, isDirectory, row.id).catch((error) =>
      notify("error", t("sftp.checkRemoteTargetFailed", { name: file.name, error: errorMessage(error) })),
    );
    if (policy) uploads.push({ row, policy });
    else useSftpStore.getState().removeTransfer(row.id);
  }

  // The user can cancel a row while the later ones are checked, when the core does not know it yet.
  const queuedIds = new Set(unfinishedRows().map(({ id }) => id));
  const started = uploads.filter(({ row }) => queuedIds.has(row.id));
  const outcomes = await Promise.all(started.map(({ row, policy }) => upload(row, policy)));
  await showUploaded(
    sessionId,
    started.map(({ row }) => row.remotePath),
  );
  const [completed, failed] = [countOutcomes(outcomes, "completed"), countOutcomes(outcomes, "failed")];
  if (completed > 0) notify("success", `${t("sftp.uploaded")} ${completed} → ${directory}`);
  if (failed > 0) notify("error", t("sftp.uploadFailedCount", { count: failed }));
}

/** Lets the user choose a folder, and uploads it. */
export async function pickAndUploadFolder(sessionId: string, directory: string): Promise<void> {
  const localPath = await window.zyravik.system
    .selectDirectory()
    .catch((error) => notify("error", errorMessage(error)));
  if (!localPath) return;
  const filename = localBasename(localPath);
  const remotePath = joinSftpPath(directory, filename);
  const policy = await resolveUploadConflict(sessionId, remotePath, true).catch((error) =>
    notify("error", t("sftp.checkRemoteTargetError", { error: errorMessage(error) })),
  );
  if (!policy) return;
  const row = addQueuedRow({ sessionId, localPath, remotePath, filename, size: 0, direction: "upload" });
  await upload(row, policy);
  await showUploaded(sessionId, [remotePath]);
}

const upload = ({ sessionId, localPath, remotePath, id }: TransferItem, policy: ConflictPolicy) =>
  settleRow(id, window.zyravik.sftp.upload(sessionId, localPath, remotePath, id, policy));

/** The panel trusts its cached listings, so those that the uploads have changed are loaded again. */
export async function showUploaded(sessionId: string, remotePaths: readonly string[]): Promise<void> {
  if (!isConnected(sessionId)) return;
  const changed = [...new Set([...remotePaths.map(getParentPath), ...remotePaths])];
  await Promise.all(
    changed.filter((path) => hasListing(sessionId, path)).map((path) => loadDirForSession(sessionId, path)),
  );
}

/** None when the item is to be left out. Fails when the target cannot be checked. */
async function resolveUploadConflict(
  sessionId: string,
  path: string,
  isDirectory: boolean,
  ownRowId?: string,
): Promise<ConflictPolicy | undefined> {
  // Before the server is asked: an upload that ends in between would be seen by neither test.
  const isAboutToExist = unfinishedRows().some(
    (row) =>
      row.direction === "upload" &&
      row.remotePath === path &&
      row.id !== ownRowId &&
      isOfSameConnection(row, sessionId),
  );
  const info = await checkTarget(sessionId, path);
  const exists = remotePathExists(info);
  if (!exists && !isAboutToExist) return "overwrite";
  if (exists && (info.kind === "directory") !== isDirectory) {
    notify("error", t(isDirectory ? "sftp.typeConflictDirOverFile" : "sftp.typeConflictFileOverDir", { path }));
    return undefined;
  }
  return askConflictPolicy({ kind: "upload", isDirectory, targetPath: path });
}

function checkTarget(sessionId: string, path: string): Promise<RemotePathInfo> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(t("fileConflict.checkTargetFailed"))), CONFLICT_CHECK_TIMEOUT_MS);
    void window.zyravik.sftp
      .pathInfo(sessionId, path)
      .then(resolve, reject)
      .finally(() => clearTimeout(timer));
  });
}
