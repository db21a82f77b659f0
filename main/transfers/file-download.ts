/*
 * Downloads a remote file over SFTP into a staging file and moves it to its destination once the
 * content is complete. A new download reads the remote attributes and builds a fresh state, again
 * for each attempt; a resumed one first checks its stored record against the remote file and the
 * staged content. Both then go through `fetch`, which transfers, compares sizes, sets the
 * modification time and places the file, in that order.
 */
import { coreFailure } from "../../bridge/error-kinds.ts";
import { createLocalStagingPath, isManagedLocalStagingPath } from "../sftp/staging.ts";
import { sshManager } from "../ssh/manager.ts";
import { copyFile, stat } from "../utils/drive-files.ts";
import { newFileMode, replacingFileMode } from "../utils/file-modes.ts";
import { checkTarget, placeBeside, placeFile, versionOf } from "../utils/local-changes.ts";
import { assertDownloadable } from "./file-kinds.ts";
import { initialState, retryIfChanged, runFileTransfer, sourceWasChanging, type TransferState } from "./file-run.ts";
import { discardRecord } from "./resumable-transfers.ts";
import { applyLocalMtime, fetchUnsizedFile, placeOrKeepBoth, reconsiderSize } from "./targets.ts";
import type { TransferJob } from "./transfer-job.ts";
import { type StoredTransfer, transferStore } from "./transfer-store.ts";

export function downloadSingleFile(job: TransferJob): Promise<void> {
  const { id, sessionId, remotePath, localPath: destinationPath } = job.spec;
  // Kept outside the callback so that an attempt can compare its listed size with that of the
  // attempt before. It is undefined the first time.
  let earlierSize: number | undefined;
  return retryIfChanged(async (hasListedSize) => {
    const attributes = await sshManager.sftpStat(sessionId, remotePath).catch((cause) => {
      throw coreFailure("无法读取远端文件信息，无法开始下载: {}", { values: [cause], cause });
    });
    assertDownloadable(attributes);
    const remoteSize = reconsiderSize(attributes.size, earlierSize);
    // Remembers the size as the server listed it, not the reconsidered one.
    earlierSize = attributes.size;
    const stagingPath = createLocalStagingPath(destinationPath, id);
    const source = { remoteSize, remoteMtime: attributes.mtime };
    const state = initialState(job, { localPath: stagingPath, stagingPath, destinationPath, ...source });
    await fetch(job, state, { hasListedSize, sourceMode: attributes.mode });
  });
}

export async function resumeDownload(job: TransferJob, stored: StoredTransfer): Promise<void> {
  let record = stored;
  // Drops the record before failing, so a refused transfer is not offered for resuming again. It
  // reads `record` when called and so discards the updated one after a conversion. An error from
  // the remote stat below does not pass through here, and the record stays.
  const refuse = async (reason: Error): Promise<never> => {
    await discardRecord(record);
    throw reason;
  };
  const { size, mtime } = await sshManager.sftpStatQuick(record.sessionId, record.remotePath);
  // New bytes are to be joined to old ones, so size and modification time must both be as they
  // were when the record was made.
  if (size !== record.remoteSize) return refuse(coreFailure("远程文件大小已变更，无法续传"));
  if (mtime !== record.remoteMtime) return refuse(coreFailure("远程文件修改时间已变更，无法续传"));

  const destinationPath = record.destinationPath ?? record.localPath;
  // In a record with a destination, `localPath` is the staging file; in an old one it is the
  // destination itself.
  const stagingPath = record.destinationPath ? record.localPath : createLocalStagingPath(destinationPath, record.id);
  if (!isManagedLocalStagingPath(stagingPath, destinationPath)) return refuse(coreFailure("续传暂存路径无效"));
  let stagedSize = 0;
  try {
    // An old record may have no destination path. Then the partial content is in the destination file itself, unless
    // the user has put another one there.
    if (!record.destinationPath) {
      await copyFile(destinationPath, stagingPath);
      record = { ...record, localPath: stagingPath, destinationPath };
      // Saved after the copy has succeeded. If the copy is interrupted, the old record still
      // points to the partial content and the step can be repeated.
      transferStore.save(record);
    }
    if (record.singleStreamOffset > 0) stagedSize = (await stat(stagingPath)).size;
  } catch (error) {
    return refuse(coreFailure("本地文件不可用: {}", { values: [error] }));
  }
  // With an offset of 1000 and 900 staged bytes, going on at the offset would leave a gap of 100
  // bytes.
  if (stagedSize < record.singleStreamOffset) return refuse(coreFailure("本地文件不完整"));

  const completedSegments = record.completedSegments.filter(({ start, size }) => start + size <= stagedSize);
  await fetch(job, { ...record, stagingPath, completedSegments });
}

function fetch(
  job: TransferJob,
  state: TransferState,
  { hasListedSize = false, sourceMode }: { hasListedSize?: boolean; sourceMode?: number } = {},
): Promise<void> {
  const { sessionId, remotePath, stagingPath } = state;
  const destinationPath = job.spec.localPath;
  return runFileTransfer(job, state, async (progress) => {
    const found = await checkTarget(destinationPath);
    // A version already in the state is kept, so placing compares against the target as first
    // seen, not as found just now.
    if (state.seenTarget === undefined) state.seenTarget = found && versionOf(found);
    const mode = (found ? replacingFileMode : newFileMode)(sourceMode);
    const file = { remotePath, localPath: stagingPath, mode, mtime: state.remoteMtime, hasListedSize };
    const { size, hasChanged } =
      state.remoteSize === 0
        ? { size: await fetchUnsizedFile(sessionId, file), hasChanged: false }
        : await sshManager.sftpGet(sessionId, { ...progress, ...file });
    // The size that was really transferred replaces the listed one, and the staged file is
    // measured against it.
    state.remoteSize = size;

    const staged = await stat(stagingPath);
    if (staged.size !== size)
      throw coreFailure("下载后大小校验失败: expected {}, got {}", { values: [size, staged.size] });
    // Done while the file is still in staging, so it arrives at the destination with its date
    // already set.
    await applyLocalMtime(stagingPath, state.remoteMtime);
    const remarks = await placeOrKeepBoth(
      async () => [await placeFile(stagingPath, destinationPath, state.seenTarget)],
      () => placeBeside(stagingPath, destinationPath),
    );
    return [hasChanged && sourceWasChanging(remotePath), ...remarks];
  });
}
