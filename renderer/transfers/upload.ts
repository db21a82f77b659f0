import type { ConflictPolicy, RemotePathInfo, SeenTarget, TransferItem } from "../../bridge/records/transfers.ts";
import { readableNames } from "../../bridge/remote-names.ts";
import { getCurrentPath, isConnected } from "../remote-fs/active-session.ts";
import { hasListing } from "../remote-fs/listings.ts";
import { loadDirForSession } from "../remote-fs/load-directory.ts";
import { type LookUp, lookUpAll, lookUpIn } from "../remote-fs/look-up-all.ts";
import { getParentPath, joinSftpPath } from "../remote-fs/paths.ts";
import { remotePathExists } from "../remote-fs/remote-target.ts";
import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import { defineRequest, revisePending, whilePending } from "../state/pending-requests.ts";
import { onLinkLost, onLinkUp, onSessionReleased } from "../state/session-lifecycle.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { t } from "../texts/index.ts";
import { noteCutOff } from "./cut-off.ts";
import { versionOfRemote } from "./decide-again.ts";
import { localBasename } from "./local-paths.ts";
import { tellOwnOutcomes } from "./outcome-notices.ts";
import { removeTransfer, updateTransfer } from "./progress-feed.ts";
import { type AnswersForAll, askConflictPolicy, type Conflict } from "./questions.ts";
import {
  addQueuedRow,
  addQueuedRows,
  isOfSameConnection,
  type NewRow,
  notBegun,
  stillQueued,
  unfinishedRows,
} from "./rows.ts";
import { startTransfer } from "./run-transfer.ts";

const CONFLICT_CHECK_TIMEOUT_MS = 5000;
const PATHS_TIMEOUT_MS = 10_000;
const PATHS_RETRY_MS = 20;

interface LocalFile {
  localPath: string;
  name: string;
}

/** Lets the user choose files, and uploads them. */
export async function pickAndUploadFiles(sessionId: string, directory: string): Promise<void> {
  try {
    const paths = await window.zyravik.system.selectFiles({ title: t("sftp.uploadFilesHere") });
    if (!paths) return pickInBrowser(sessionId, directory);
    const files = paths.map((localPath) => ({ localPath, name: localBasename(localPath) }));
    if (files.length > 0) await uploadFiles(sessionId, files, directory);
  } catch (error) {
    notify("error", errorMessage(error));
  }
}

/** For systems without a picker of their own. */
function pickInBrowser(sessionId: string, directory: string): void {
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

/** The files of a drop are there only while its event lasts. */
export const uploadDroppedItems = (sessionId: string, { files }: DataTransfer): Promise<void> =>
  uploadLocalFiles(sessionId, [...files], getCurrentPath(sessionId));

export async function uploadLocalFiles(sessionId: string, files: readonly File[], directory: string): Promise<void> {
  await pathsKnown(files);
  const found = files.map((file) => ({ localPath: window.zyravik.system.getPathForFile(file), name: file.name }));
  for (const { localPath, name } of found) if (!localPath) notify("error", t("sftp.localPathFailed", { name }));
  await uploadFiles(
    sessionId,
    found.filter(({ localPath }) => localPath),
    directory,
  );
}

/** The sessions without a link. Nobody can look at their targets. */
const withoutLink = new Set<string>();
onLinkLost((sessionId) => withoutLink.add(sessionId));
onLinkUp((sessionId) => withoutLink.delete(sessionId));
onSessionReleased((sessionId) => withoutLink.delete(sessionId));

defineRequest("upload", (sessionId, { files, directory }) => uploadFiles(sessionId, files, directory));

/** Takes cancelled files out of the uploads that are still being prepared. */
export function withdrawUploads(rows: readonly TransferItem[]): void {
  const cancelled = new Set(rows.map(({ sessionId, remotePath }) => `${sessionId}:${remotePath}`));
  revisePending("upload", (sessionId, { files, directory, ...request }) => {
    const targetOf = targetsIn(sessionId, directory);
    const kept = files.filter(({ name }) => !cancelled.has(`${sessionId}:${targetOf(name)}`));
    return { ...request, directory, files: kept };
  });
}

/** A file whose name is not UTF-8 there is called here as people read it, and goes back to where it came from. */
function targetsIn(sessionId: string, directory: string): (name: string) => string {
  const listed = useSftpStore.getState().getFiles(sessionId, directory);
  const paths = new Map(
    listed.flatMap(({ name, path }) => (readableNames(name) === name ? [] : [[readableNames(name), path]])),
  );
  for (const { name } of paths.size > 0 ? listed : []) paths.delete(name);
  return (name) => paths.get(name) ?? joinSftpPath(directory, name);
}

export async function uploadFiles(sessionId: string, files: readonly LocalFile[], directory: string): Promise<void> {
  const targetOf = targetsIn(sessionId, directory);
  const newRows = files.map(({ localPath, name }): NewRow => {
    // The core tells the size, as soon as the drive does.
    const remotePath = targetOf(name);
    return { sessionId, localPath, remotePath, filename: name, direction: "upload", size: 0 };
  });
  const busyPaths = pathsBeingUploaded(sessionId);
  const rows = addQueuedRows(newRows);
  const answersForAll: AnswersForAll | undefined = rows.length > 1 ? new Map() : undefined;
  const uploads = await whilePending(sessionId, { kind: "upload", files, directory }, async (isHere) => {
    const lookUp = await lookUpIn(sessionId, directory, rows.length);
    const mayGoOn = async () => (await isHere()) && !withoutLink.has(sessionId);
    return checkTargets(rows, lookUp, busyPaths, answersForAll, mayGoOn);
  });
  if (!uploads) return failQueued(rows);
  // The user can cancel a row while the later ones are checked, when the core does not know it yet.
  const queuedIds = new Set(stillQueued(rows).map(({ id }) => id));
  const started = uploads.filter(({ row }) => queuedIds.has(row.id));
  const outcomes = await Promise.all(started.map(({ row, policy }) => startTransfer(row, policy)));
  await showUploaded(
    sessionId,
    started.map(({ row }) => row.remotePath),
  );
  tellOwnOutcomes(outcomes);
}

/** Asks about each target that is taken. Returns nothing when the rows cannot be uploaded from here any more. */
async function checkTargets(
  rows: readonly TransferItem[],
  lookUp: LookUp,
  busyPaths: Set<string>,
  answersForAll: AnswersForAll | undefined,
  mayGoOn: () => Promise<boolean>,
): Promise<{ row: TransferItem; policy: ConflictPolicy }[] | undefined> {
  const uploads: { row: TransferItem; policy: ConflictPolicy }[] = [];
  const check = async (row: TransferItem) => ({ row, ...(await checkItem(row, lookUp, busyPaths)) });
  for await (const { row, target, isDirectory } of lookUpAll(rows, check)) {
    if (!(await mayGoOn())) return undefined;
    const { id, sessionId, remotePath, filename: name } = row;
    const conflict = { sessionId, kind: "upload", isDirectory, targetPath: remotePath } as const;
    const policy = await resolveUploadConflict(conflict, target, busyPaths, answersForAll).catch((error) =>
      notify("error", t("sftp.checkRemoteTargetFailed", { name, error: errorMessage(error) }), sessionId),
    );
    const seenTarget = seenAt(target, busyPaths.has(remotePath));
    busyPaths.add(remotePath);
    if (!policy) removeTransfer(id);
    else {
      updateTransfer(id, { seenTarget });
      uploads.push({ row: { ...row, seenTarget }, policy });
    }
  }
  return (await mayGoOn()) ? uploads : undefined;
}

/** For a lost link or a closed tab. Of a tab that has moved, this page has no rows any more. */
function failQueued(rows: readonly TransferItem[]): void {
  const queued = stillQueued(rows);
  useSftpStore.getState().batchUpdateTransfers(queued.map((row) => ({ ...notBegun(row), id: row.id })));
  for (const row of queued) noteCutOff(row);
}

/** Waits until the desktop has found the paths of dropped or chosen files. It finds those of one drop together. */
async function pathsKnown([first]: readonly File[]): Promise<void> {
  const end = performance.now() + PATHS_TIMEOUT_MS;
  while (first && !window.zyravik.system.getPathForFile(first) && performance.now() < end) {
    await new Promise((resolve) => setTimeout(resolve, PATHS_RETRY_MS));
  }
}

/** Lets the user choose a folder, and uploads it. */
export async function pickAndUploadFolder(sessionId: string, directory: string): Promise<void> {
  const localPath = await window.zyravik.system
    .selectDirectory({ title: t("sftp.uploadFoldersHere") })
    .catch((error) => notify("error", errorMessage(error)));
  if (!localPath) return;
  const filename = localBasename(localPath);
  const remotePath = targetsIn(sessionId, directory)(filename);
  const busyPaths = pathsBeingUploaded(sessionId);
  const lookUp = await lookUpIn(sessionId, directory, 1);
  const target = await checkTarget(sessionId, remotePath, lookUp, busyPaths);
  const conflict = { sessionId, kind: "upload", isDirectory: true, targetPath: remotePath } as const;
  const policy = await resolveUploadConflict(conflict, target, busyPaths).catch((error) =>
    notify("error", t("sftp.checkRemoteTargetError", { error: errorMessage(error) })),
  );
  if (!policy) return;
  const seenTarget = seenAt(target, busyPaths.has(remotePath));
  const row = addQueuedRow({ sessionId, localPath, remotePath, filename, size: 0, direction: "upload", seenTarget });
  const outcome = await startTransfer(row, policy);
  await showUploaded(sessionId, [remotePath]);
  tellOwnOutcomes([outcome]);
}

/** What the user has decided about. Of a target that another transfer writes to, nobody knows yet what it will be. */
const seenAt = (target: RemotePathInfo, isBusy: boolean): SeenTarget | undefined =>
  isBusy ? undefined : versionOfRemote(target);

/** The panel trusts its cached listings, so those that the uploads have changed are loaded again. */
export async function showUploaded(sessionId: string, remotePaths: readonly string[]): Promise<void> {
  if (!isConnected(sessionId)) return;
  const changed = [...new Set([...remotePaths.map(getParentPath), ...remotePaths])];
  await Promise.all(
    changed.filter((path) => hasListing(sessionId, path)).map((path) => loadDirForSession(sessionId, path)),
  );
}

/** To be read before the server is asked: an upload that ends in between would be seen by neither test. */
const pathsBeingUploaded = (sessionId: string): Set<string> =>
  new Set(
    unfinishedRows().flatMap((row) =>
      row.direction === "upload" && isOfSameConnection(row, sessionId) ? row.remotePath : [],
    ),
  );

/** Returns undefined when the item is to be left out. Fails when the target could not be checked. */
async function resolveUploadConflict(
  conflict: Conflict,
  target: RemotePathInfo,
  busyPaths: ReadonlySet<string>,
  answersForAll?: AnswersForAll,
): Promise<ConflictPolicy | undefined> {
  const { targetPath: path, isDirectory } = conflict;
  const exists = remotePathExists(target);
  if (!exists && !busyPaths.has(path)) return "overwrite";
  if (exists && (target.kind === "directory") !== isDirectory) {
    notify("error", t(isDirectory ? "sftp.typeConflictDirOverFile" : "sftp.typeConflictFileOverDir", { path }));
    return undefined;
  }
  return askConflictPolicy(conflict, answersForAll);
}

/** Whether the item is a folder is asked only where its target is taken: a slow drive takes long to answer. */
async function checkItem(row: TransferItem, lookUp: LookUp, busyPaths: Set<string>) {
  const { sessionId, localPath, remotePath } = row;
  const target = await checkTarget(sessionId, remotePath, lookUp, busyPaths);
  if (target.kind === "missing" && !busyPaths.has(remotePath)) return { target, isDirectory: false };
  return window.zyravik.system.fileInfo(localPath).then(
    (info) => ({ target, isDirectory: info?.isDirectory ?? false }),
    (error) => ({ target: { kind: "inaccessible", error: errorMessage(error) } as const, isDirectory: false }),
  );
}

/** Adds a path that a transfer of another window writes to. */
async function checkTarget(
  sessionId: string,
  path: string,
  lookUp: LookUp,
  busyPaths: Set<string>,
): Promise<RemotePathInfo> {
  const { promise, resolve } = Promise.withResolvers<RemotePathInfo>();
  const fail = (error: string) => resolve({ kind: "inaccessible", error });
  const timer = setTimeout(() => fail(t("fileConflict.checkTargetFailed")), CONFLICT_CHECK_TIMEOUT_MS);
  // First, because a transfer that ends in between would be seen by neither test.
  window.zyravik.sftp
    .claimTarget(sessionId, "upload", path)
    .then((isFree) => {
      if (!isFree) busyPaths.add(path);
      return lookUp(path);
    })
    .then(resolve, (error) => fail(errorMessage(error)));
  return promise.finally(() => clearTimeout(timer));
}
