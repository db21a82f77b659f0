import type { ConflictPolicy, RemoteFileEntry, SeenTarget, TransferItem } from "../../bridge/records/transfers.ts";
import { isProgram } from "../remote-fs/file-types.ts";
import { basename } from "../remote-fs/paths.ts";
import { remotePathExists } from "../remote-fs/remote-target.ts";
import { useAppStore } from "../state/app-store.ts";
import { errorMessage } from "../state/error-message.ts";
import { generateId } from "../state/generate-id.ts";
import { notify, notifyFailure } from "../state/notify.ts";
import { t } from "../texts/index.ts";
import { getDownloadDirectory } from "./download-directory.ts";
import {
  findDuplicateDownloadNames,
  isSafeLocalFileName,
  joinLocalPath,
  localFileKey,
  localParent,
  nameWithId,
} from "./local-paths.ts";
import { type AnswersForAll, askConflictPolicy, confirmProgram } from "./questions.ts";
import { addQueuedRow, countOutcomes, failRow, type TransferOutcome, unfinishedRows } from "./rows.ts";
import { startTransfer } from "./run-transfer.ts";

/** Long enough to note where the copy lies. */
const OPENED_NOTICE_MS = 15_000;

interface Download {
  remotePath: string;
  localPath: string;
  filename: string;
  size: number;
  isDirectory: boolean;
  /** A directory that travels as one archive. */
  isPacked: boolean;
  policy: ConflictPolicy;
  seenTarget: SeenTarget | undefined;
}

/** The selections whose transfers have not started yet, so that a double click asks its questions once. */
const inPreparation = new Set<string>();

export async function downloadPaths(sessionId: string, paths: readonly string[], isPacked = false): Promise<void> {
  const selection = [sessionId, ...paths].join("\0");
  if (paths.length === 0 || inPreparation.has(selection) || !mayDownload(sessionId, paths)) return;
  const answersForAll: AnswersForAll | undefined = paths.length > 1 ? new Map() : undefined;
  let downloads: Download[];
  inPreparation.add(selection);
  try {
    downloads = await prepareDownloads(sessionId, paths, isPacked, answersForAll);
  } catch (error) {
    notify("error", t("sftp.downloadFailed", { error: errorMessage(error) }));
    return;
  } finally {
    inPreparation.delete(selection);
  }
  const outcomes = await Promise.all(downloads.map((download) => startDownload(sessionId, download, answersForAll)));
  const [first] = downloads;
  if (!first) return;
  notifyDownloaded(
    countOutcomes(outcomes, "completed"),
    countOutcomes(outcomes, "failed"),
    localParent(first.localPath),
  );
}

export function notifyDownloaded(completed: number, failed: number, directory: string): void {
  const items = (count: number) => t("sftp.downloadCount", { count });
  if (completed > 0) notify("success", `${t("transferPanel.statusCompleted")}: ${items(completed)} → ${directory}`);
  if (failed > 0) notify("error", `${t("transferPanel.statusFailed")}: ${items(failed)}`);
}

const unfinishedDownloads = (sessionId: string): TransferItem[] =>
  unfinishedRows().filter((row) => row.direction === "download" && row.sessionId === sessionId);

function mayDownload(sessionId: string, paths: readonly string[]): boolean {
  const busyPaths = new Set(unfinishedDownloads(sessionId).map(({ remotePath }) => remotePath));
  const path = paths.find((candidate) => busyPaths.has(candidate));
  const names = findDuplicateDownloadNames(paths.map(basename)).join(", ");
  if (path) notify("info", t("sftp.alreadyInQueue", { path }));
  else if (names) notify("error", t("sftp.duplicateDownloadTargets", { names }));
  return !path && !names;
}

async function prepareDownloads(
  sessionId: string,
  paths: readonly string[],
  isPacked: boolean,
  answersForAll: AnswersForAll | undefined,
): Promise<Download[]> {
  const { system } = window.zyravik;
  const directory = await getDownloadDirectory();
  if (!directory) return [];
  const candidates = await Promise.all(
    paths
      .filter((path) => path !== "/" && hasSafeName(path))
      .map((path) => describeDownload(sessionId, path, directory, isPacked)),
  );
  // Before the disk is asked: a download that ends in between would be seen by neither test.
  const busyTargets = new Set(
    unfinishedRows().flatMap((row) => (row.direction === "download" ? localFileKey(row.localPath) : [])),
  );
  const targets = await Promise.all(
    candidates.map(async ({ localPath }) => ({
      isClaimed: await window.zyravik.sftp.claimTarget(sessionId, "download", localPath),
      found: await system.fileInfo(localPath),
    })),
  );

  const downloads: Download[] = [];
  for (const [index, download] of candidates.entries()) {
    const { localPath: targetPath, isPacked } = download;
    const isDirectory = download.isDirectory && !isPacked;
    const conflict = { sessionId, kind: "download", isDirectory, isPacked, targetPath } as const;
    const { isClaimed = false, found = null } = targets[index] ?? {};
    const isBusy = !isClaimed || busyTargets.has(localFileKey(targetPath));
    const policy = isBusy || found ? await askConflictPolicy(conflict, answersForAll) : "overwrite";
    if (!policy) continue;
    // Of a target that another transfer writes to, nobody knows yet what it will be.
    const seenTarget = isBusy ? undefined : found && { size: found.size, mtime: found.mtime };
    downloads.push({ ...download, policy, seenTarget });
  }
  if (downloads.length > 0) notify("info", `${t("sftp.downloadingTo")} ${directory}`);
  return downloads;
}

function hasSafeName(remotePath: string): boolean {
  const isSafe = isSafeLocalFileName(basename(remotePath));
  if (!isSafe) notify("error", t("sftp.unsafeRemoteName", { name: remotePath }));
  return isSafe;
}

async function describeDownload(sessionId: string, remotePath: string, directory: string, isPacked: boolean) {
  const info = await window.zyravik.sftp.pathInfo(sessionId, remotePath);
  if (!remotePathExists(info) || !("entry" in info))
    throw new Error(t("sftp.remoteSourceMissing", { path: remotePath }));
  const filename = basename(remotePath);
  const isDirectory = info.kind === "directory";
  return {
    remotePath,
    localPath: joinLocalPath(directory, filename),
    filename,
    size: isDirectory ? 0 : info.entry.size,
    isDirectory,
    isPacked: isDirectory && isPacked,
  };
}

function startDownload(
  sessionId: string,
  download: Download,
  answersForAll: AnswersForAll | undefined,
): Promise<TransferOutcome> {
  const { isDirectory, isPacked, policy, ...place } = download;
  const row = addQueuedRow({
    ...place,
    sessionId,
    direction: "download",
    entryType: isDirectory ? "directory" : "file",
    packed: isPacked,
    canResume: !isDirectory,
  });
  return startTransfer(row, policy, answersForAll);
}

/**
 * Fetches a file into a temporary folder, and opens it with the system's program for its type. The user is asked first
 * about one that the system would run.
 */
export async function downloadAndOpen(sessionId: string, entry: RemoteFileEntry): Promise<void> {
  const { path, name, size } = entry;
  const { system } = window.zyravik;
  const isComing = unfinishedDownloads(sessionId).some((row) => row.remotePath === path && row.status !== "paused");
  if (isComing) return notify("info", `${t("sftp.downloadingTo")} ...`);
  if (!isSafeLocalFileName(name)) return notify("error", t("sftp.unsafeRemoteName", { name: path }));
  if (isProgram(entry) && !(await confirmProgram(name))) return;
  let row: TransferItem | undefined;
  try {
    const localPath = joinLocalPath(await system.getOpenedFilesDir(), nameWithId(generateId(), name));
    const source = { sessionId, remotePath: path, filename: name, size };
    row = addQueuedRow({ ...source, localPath, direction: "download", seenTarget: null });
    const outcome = await startTransfer(row);
    if (outcome.status === "failed") throw outcome.error;
    if (outcome.status !== "completed") return;
    await system.openFile(localPath);
    const message = t("sftp.openedCopy", { path: localPath });
    useAppStore.getState().addNotification({ type: "info", message, duration: OPENED_NOTICE_MS });
  } catch (error) {
    if (row) failRow(row.id, error);
    notifyFailure("sftp.openFailed", error);
  }
}
