import { setTimeout as sleep } from "node:timers/promises";
import { coreFailure, kindOf, textForUser } from "../../../bridge/error-kinds.ts";
import type { FileVersion } from "../../../bridge/records/transfers.ts";
import { removeManagedStagingFile } from "../../sftp/local-staging.ts";
import {
  placeOnServer,
  renameToFreeName,
  replacedFilesRemoved,
  whileStaging,
  whileTakingName,
  writeStagingFile,
} from "../../sftp/remote-changes.ts";
import { removeRemoteStagingFile } from "../../sftp/remote-cleanup.ts";
import { createLocalStagingPath, createRemoteStagingPath } from "../../sftp/staging.ts";
import { isSessionUnavailableError, sessionUnavailableError } from "../../ssh/lost-session.ts";
import { sshManager } from "../../ssh/manager.ts";
import { SMALL_FILE_LENGTH } from "../../ssh/protocol.ts";
import type { FileRequest } from "../../ssh/transfer-requests.ts";
import { forEachConcurrently } from "../../utils/concurrently.ts";
import { stat } from "../../utils/drive-files.ts";
import { newFileMode, replacingFileMode } from "../../utils/file-modes.ts";
import { lookAt, placeBeside, placeFile } from "../../utils/local-changes.ts";
import { debugLog, messageOf } from "../../utils/logs.ts";
import { sourceWasChanging } from "../file-run.ts";
import {
  applyLocalMtime,
  checkRemoteTarget,
  fetchUnsizedFile,
  placeOrKeepBoth,
  reconsiderSize,
  touchRemoteFiles,
} from "../targets.ts";
import type { Remarks, TransferJob } from "../transfer-job.ts";
import { batchConcurrencyFor, perFileTimeoutMs } from "./batch-limits.ts";
import { isSameContent } from "./changed-files.ts";
import type { BatchTransferFile } from "./trees.ts";
import { filesIdOf } from "./unfinished-files.ts";

const RETRY_DELAY_MS = 400;
/** A file whose transfer was interrupted this often fails, because it may be what makes the server close the link. */
const MAX_LINKS_PER_FILE = 5;
/** Files up to this size are transferred so quickly that their target is not checked again before it is written. */
const MEDIUM_FILE_LENGTH = 4 * 1024 ** 2;

export interface BatchListener {
  /** Completes when progress of the file may be reported. */
  whenAnnounced(file: BatchTransferFile): Promise<void>;
  onProgress(file: BatchTransferFile, transferred: number, speed: number): void;
  /** Called once for each file, except for those that are unfinished when the job is stopped. */
  onDone(file: BatchTransferFile, error?: string, remarks?: Remarks): void;
}

export interface Batch {
  job: TransferJob;
  files: BatchTransferFile[];
  listener: BatchListener;
  /** Whether this job has created the remote folder, so that its files need not be looked for there. */
  isNewFolder?: boolean;
  /** Whether files in the target folder may have attributes that neither SFTP nor Node.js tells. */
  hasAttributes?: Promise<boolean> | undefined;
}

type Attempt = (batch: Batch, file: BatchTransferFile, request: FileRequest) => Promise<Remarks>;

type SourceAttributes = Pick<BatchTransferFile, "size" | "mtime">;

/** Fails only if the job is stopped. Failures of single files are reported to the listener. */
export const sftpBatchDownload = (batch: Batch): Promise<void> =>
  runBatchTransfers(batch, downloadOne, async ({ remotePath, size: earlierSize }) => {
    const { size, mtime } = await sshManager.sftpStat(batch.job.spec.sessionId, remotePath);
    return { size: reconsiderSize(size, earlierSize), mtime };
  });

export async function sftpBatchUpload(batch: Batch): Promise<void> {
  const uploaded: BatchTransferFile[] = [];
  const uploadNext: Attempt = async (_, file, request) => {
    const { sessionId } = batch.job.spec;
    const remarks = await whileStaging(sessionId, file.remotePath, () => uploadOne(batch, file, request));
    if (file.mtime >= 1) uploaded.push(file);
    return remarks;
  };
  await runBatchTransfers(batch, uploadNext, async ({ localPath }) => {
    const { size, mtimeMs } = await stat(localPath);
    return { size, mtime: mtimeMs / 1000 };
  });
  await replacedFilesRemoved(batch.job.spec.sessionId);
  // Some servers ignore the modification time that is sent with each file. The oldest file shows this most clearly.
  const { sessionId } = batch.job.spec;
  const [oldest] = uploaded.sort((one, other) => one.mtime - other.mtime);
  if (!oldest) return;
  // If its time cannot be read, the times of all files are set again.
  const stored = await sshManager.sftpStat(sessionId, oldest.remotePath).catch(() => undefined);
  if (stored?.mtime !== Math.floor(oldest.mtime)) await touchRemoteFiles(sessionId, uploaded);
}

async function runBatchTransfers(
  batch: Batch,
  attempt: Attempt,
  readSource: (file: BatchTransferFile) => Promise<SourceAttributes>,
): Promise<void> {
  const { job, files, listener } = batch;
  const { signal, spec } = job;
  const concurrency = batchConcurrencyFor(files, sshManager.getTransferRateLimit());
  let started = 0;

  const tryOnce = async (file: BatchTransferFile, transferId: string, hasListedSize: boolean) => {
    const { localPath, remotePath, size } = file;
    const timeoutMs = Math.min(
      perFileTimeoutMs(size, sshManager.getTransferRateLimit(), concurrency),
      sshManager.transferTimeoutForSize(size),
    );
    const onProgress: FileRequest["onProgress"] = ({ transferred, speed = 0 }) =>
      listener.onProgress(file, transferred, speed);
    try {
      const request = { localPath, remotePath, size, hasListedSize, transferId, signal, timeoutMs, onProgress };
      return await attempt(batch, file, request);
    } catch (cause) {
      if (isSessionUnavailableError(cause) || kindOf(cause) === "timeout") file.mayHaveArrived = true;
      if (kindOf(cause) !== "timeout") throw cause;
      throw coreFailure("文件传输超时（{}s）：已放弃该文件", { values: [Math.round(timeoutMs / 1000)], cause });
    }
  };

  /** After a lost link, tries again over the next one. If the session does not reconnect, the job is stopped. */
  const tryOverLinks = async (file: BatchTransferFile, transferId: string, hasListedSize: boolean) => {
    for (let linksLeft = MAX_LINKS_PER_FILE; ; linksLeft--) {
      while (sshManager.getStatus(spec.sessionId) === "connecting") await sleep(RETRY_DELAY_MS, undefined, { signal });
      try {
        return await tryOnce(file, transferId, hasListedSize);
      } catch (error) {
        if (!isSessionUnavailableError(error) || linksLeft === 1) throw error;
        await sleep(RETRY_DELAY_MS, undefined, { signal });
      }
    }
  };

  // No task throws: `forEachConcurrently` would then end before the other files in flight have been cleaned up.
  await forEachConcurrently(files, concurrency, async (file) => {
    await listener.whenAnnounced(file);
    if (signal.aborted) return;
    const transferId = `${filesIdOf(spec.id)}${started++}`;
    try {
      const remarks = await tryOverLinks(file, transferId, true).catch(async (error) => {
        await sleep(RETRY_DELAY_MS, undefined, { signal });
        // The file may have changed since it was listed at the start of the job.
        const isChanged = kindOf(error) === "changed";
        if (isChanged) Object.assign(file, await readSource(file));
        return tryOverLinks(file, `${transferId}:retry2`, !isChanged);
      });
      listener.onDone(file, undefined, remarks);
    } catch (error) {
      if (signal.aborted) return;
      debugLog("sftp", `batch ${spec.direction} file failed: ${file.remotePath} -> ${messageOf(error)}`);
      listener.onDone(file, textForUser(error));
    }
  });
  signal.throwIfAborted();
}

const downloadOne: Attempt = async ({ job, hasAttributes }, file, request) => {
  const { localPath, remotePath, size, mtime, seenTarget = null } = file;
  const { sessionId } = job.spec;
  const stagingPath = createLocalStagingPath(localPath, request.transferId);
  const mode = (seenTarget ? replacingFileMode : newFileMode)(file.mode);
  const staged = { ...request, localPath: stagingPath, mode, mtime };
  if (await hasArrived(file, () => lookAt(localPath))) return [];
  const fetch = async () => {
    if (!seenTarget && size > 0 && size <= SMALL_FILE_LENGTH) {
      const { hasChanged } = await sshManager.sftpGetSmall(sessionId, { ...staged, destinationPath: localPath });
      return [hasChanged && sourceWasChanging(remotePath)];
    }
    const fetched = size > 0 ? await sshManager.sftpGet(sessionId, staged) : undefined;
    if (fetched) assertSize(fetched.size, await stat(stagingPath));
    else await fetchUnsizedFile(sessionId, staged);
    await applyLocalMtime(stagingPath, mtime);
    const kept = await placeFile(stagingPath, localPath, seenTarget, await hasAttributes);
    return [fetched?.hasChanged && sourceWasChanging(remotePath), kept];
  };
  try {
    return await placeOrKeepBoth(fetch, () => placeBeside(stagingPath, localPath));
  } catch (error) {
    await removeManagedStagingFile(stagingPath);
    throw error;
  }
};

const uploadOne: Attempt = async ({ job, isNewFolder, hasAttributes }, file, request) => {
  const { remotePath, size, mtime } = file;
  const { sessionId } = job.spec;
  // The user has agreed to replace what had these names in the folder, but nothing that changes from now on.
  if (file.seenTarget === undefined && !isNewFolder)
    file.seenTarget = (await checkRemoteTarget(sessionId, remotePath)) ?? null;
  const { seenTarget = null } = file;
  const mode = (seenTarget ? replacingFileMode : newFileMode)(file.mode);
  const destinationPath = !seenTarget && size <= SMALL_FILE_LENGTH ? remotePath : undefined;
  let stagingPath = createRemoteStagingPath(remotePath, request.transferId);
  const write = async (staging: string) => {
    stagingPath = staging;
    const staged = { ...request, remotePath: staging, mode };
    const timed = { ...staged, mtime: Math.floor(mtime) };
    const putSmall = () => sshManager.sftpPutSmall(sessionId, { ...timed, destinationPath });
    if (destinationPath !== undefined) return whileTakingName(sessionId, destinationPath, putSmall);
    if (size <= SMALL_FILE_LENGTH) return putSmall();
    if (size <= MEDIUM_FILE_LENGTH) return sshManager.sftpPut(sessionId, timed);
    const uploaded = await sshManager.withChunkedSlot(job.signal, () => sshManager.sftpPutChunked(sessionId, staged));
    assertSize(uploaded.size ?? size, await sshManager.sftpTouch(sessionId, staging, Math.floor(mtime)));
  };
  // Checked outside the `try`: without a link, the cleanup would leave a repair for each file, although none was sent.
  if (!sshManager.isConnected(sessionId)) throw sessionUnavailableError("连接已断开");
  if (await hasArrived(file, () => checkRemoteTarget(sessionId, remotePath))) return [];
  const send = async () => {
    const sizes = seenTarget ? { old: seenTarget.size, new: size } : undefined;
    await writeStagingFile(sessionId, stagingPath, sizes, write);
    if (destinationPath !== undefined) return []; // The worker has already renamed the file.
    return [await placeOnServer(sessionId, stagingPath, remotePath, seenTarget, { hasAttributes })];
  };
  try {
    return await placeOrKeepBoth(send, () => renameToFreeName(sessionId, stagingPath, `${remotePath}.new`));
  } catch (error) {
    await removeRemoteStagingFile(job.spec, stagingPath);
    throw error;
  }
};

/** Whether only the answer of an earlier attempt was lost. */
async function hasArrived(
  file: BatchTransferFile,
  lookAtTarget: () => Promise<FileVersion | null | undefined>,
): Promise<boolean> {
  const found = file.mayHaveArrived && (await lookAtTarget());
  return found ? isSameContent(file, found) : false;
}

function assertSize(expected: number, { size }: { size: number }): void {
  if (size !== expected) throw new Error(`size mismatch: expected ${expected}, got ${size}`);
}
