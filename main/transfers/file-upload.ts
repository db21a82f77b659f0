import { coreFailure } from "../../bridge/error-kinds.ts";
import { isSftpPermissionError } from "../sftp/path-info.ts";
import {
  mayHaveAttributesBeside,
  placeOnServer,
  renameToFreeName,
  replacedFilesRemoved,
  whileStaging,
  writeStagingFile,
} from "../sftp/remote-changes.ts";
import { removeRemoteStagingFile } from "../sftp/remote-cleanup.ts";
import { createRemoteStagingPath } from "../sftp/staging.ts";
import { sshManager } from "../ssh/manager.ts";
import { stat } from "../utils/drive-files.ts";
import { newFileMode, replacingFileMode } from "../utils/file-modes.ts";
import { unlessMissing } from "../utils/unless-missing.ts";
import {
  type FileProgress,
  initialState,
  retryIfChanged,
  runFileTransfer,
  sourceWasChanging,
  type TransferState,
} from "./file-run.ts";
import { discardRecord } from "./resumable-transfers.ts";
import { checkRemoteTarget, placeOrKeepBoth, touchRemoteFiles } from "./targets.ts";
import type { TransferJob } from "./transfer-job.ts";
import { type StoredTransfer, transferStore } from "./transfer-store.ts";

export const uploadFile = (job: TransferJob): Promise<void> =>
  retryIfChanged((hasListedSize) => uploadOnce(job, hasListedSize));

async function uploadOnce(job: TransferJob, hasListedSize: boolean): Promise<void> {
  const { id, localPath, remotePath } = job.spec;
  const { size, mtimeMs } = await stat(localPath);
  const stagingPath = createRemoteStagingPath(remotePath, id);
  const source = { remoteSize: size, remoteMtime: Math.max(0, mtimeMs / 1000) };
  await send(job, initialState(job, { localPath, stagingPath, ...source }), hasListedSize);
}

export async function resumeUpload(job: TransferJob, record: StoredTransfer): Promise<void> {
  const { sessionId, remotePath, stagingPath, remoteSize, remoteMtime } = record;
  const { size, mtimeMs } = await stat(record.localPath);
  const isEdited = size !== remoteSize || (remoteMtime > 0 && remoteMtime !== mtimeMs / 1000);
  if (isEdited || record.singleStreamOffset === 0) {
    await discardRecord(record);
    return uploadFile(job);
  }

  const staged = stagingPath ? await unlessMissing(sshManager.sftpStatQuick(sessionId, stagingPath)) : undefined;
  if (stagingPath && staged?.size) {
    const completedSegments = record.completedSegments.filter(({ start, size }) => start + size <= staged.size);
    const singleStreamOffset = Math.min(record.singleStreamOffset, staged.size);
    await send(job, { ...record, stagingPath, completedSegments, singleStreamOffset });
    // A busy server may open it only now over a link that was lost, which creates it again.
    void removeRemoteStagingFile(record, stagingPath);
    return;
  }

  // The staging file is also gone if the link was lost after the final rename, before the server's answer arrived.
  const isSent = record.singleStreamOffset === size;
  const target = isSent ? await unlessMissing(sshManager.sftpStatQuick(sessionId, remotePath)) : undefined;
  if (target?.size === size && target.mtime === Math.floor(remoteMtime)) {
    transferStore.remove(record.id);
    return job.complete({ transferred: size });
  }
  await discardRecord(record);
  throw coreFailure("远端暂存文件不存在，无法续传（请重新上传）", { kind: "expired" });
}

async function send(job: TransferJob, state: TransferState, hasListedSize = false): Promise<void> {
  const { sessionId, localPath, remotePath } = state;
  const mtime = Math.floor(state.remoteMtime);
  const upload = async (progress: FileProgress) => {
    // The answer is needed at the end, and takes longer than a small file.
    if (state.seenTarget !== null) void mayHaveAttributesBeside(sessionId, remotePath);
    const [found, source] = await Promise.all([checkRemoteTarget(sessionId, remotePath), stat(localPath)]);
    if (state.seenTarget === undefined) state.seenTarget = found;
    const mode = (found ? replacingFileMode : newFileMode)(source.mode);
    const sizes = found && { old: found.size, new: state.remoteSize };
    let refusal: unknown;
    const write = async (staging: string) => {
      state.stagingPath = staging;
      const file = { localPath, remotePath: staging, mode, mtime, replacedPath: remotePath, hasListedSize };
      return sshManager.sftpPutChunked(sessionId, { ...progress, ...file }).catch((error) => {
        refusal ??= error;
        throw error;
      });
    };
    const uploaded = await writeStagingFile(sessionId, state.stagingPath, sizes, write);
    const { staged, replaced, size = state.remoteSize, hasChanged } = uploaded;
    state.remoteSize = size;
    // If the link is lost during the final rename, `resumeUpload` sees by this that everything had been sent.
    progress.onProgress({ transferred: size, contiguous: size });

    const { stagingPath } = state;
    const isComplete = staged?.size === size && staged.mtime === mtime;
    // Some servers report the size of a file, or accept a modification time, only after the file has been closed.
    if (!isComplete) await completeStagingFile(sessionId, stagingPath, { size, mtime });
    const hasAttributes = found && mayHaveAttributesBeside(sessionId, remotePath);
    const known = { ...(isComplete && { staged, replaced }), hasAttributes };
    const remarks = await placeOrKeepBoth(
      async () => [await placeOnServer(sessionId, stagingPath, remotePath, state.seenTarget, known)],
      () => renameToFreeName(sessionId, stagingPath, `${remotePath}.new`),
    ).catch((error) => {
      // Where nothing could be written beside a file that the user may not write either, the first reason says more.
      throw refusal && isSftpPermissionError(error) ? refusal : error;
    });
    return [hasChanged && sourceWasChanging(localPath), ...remarks];
  };
  await whileStaging(sessionId, remotePath, () => runFileTransfer(job, state, upload));
  await replacedFilesRemoved(sessionId);
}

async function completeStagingFile(
  sessionId: string,
  remotePath: string,
  { size, mtime }: { size: number; mtime: number },
) {
  const staged = await sshManager.sftpTouch(sessionId, remotePath, mtime);
  if (staged.size !== size)
    throw coreFailure("上传后大小校验失败: expected {}, got {}", { values: [size, staged.size] });
  if (staged.mtime !== mtime) await touchRemoteFiles(sessionId, [{ remotePath, mtime }]);
}
