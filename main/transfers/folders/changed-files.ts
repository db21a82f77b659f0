import type { ConflictPolicy, FileVersion } from "../../../bridge/records/transfers.ts";
import { forEachConcurrently } from "../../utils/concurrently.ts";
import { debugLog } from "../../utils/logs.ts";
import type { TransferJob } from "../transfer-job.ts";
import type { BatchTransferFile } from "./trees.ts";

const MAX_COMPARISONS = 32;
/** Some file systems store modification times with a precision of two seconds. */
const MTIME_TOLERANCE_S = 2;

export const isSameContent = (one: FileVersion, other: FileVersion): boolean =>
  one.size === other.size && one.mtime > 0 && other.mtime > 0 && Math.abs(one.mtime - other.mtime) <= MTIME_TOLERANCE_S;

/**
 * Notes what lies at the target of each file, so that the job replaces nothing else. Returns the files that have to be
 * transferred: with a policy that compares contents, only those whose target differs. `readTarget` returns undefined for
 * a target that is not a regular file.
 */
export async function lookAtTargets(
  { spec, signal }: TransferJob,
  files: BatchTransferFile[],
  policy: ConflictPolicy,
  readTarget: (file: BatchTransferFile) => Promise<FileVersion | undefined>,
  onProgress?: (done: number, total: number) => void,
): Promise<BatchTransferFile[]> {
  const unchanged = new Set<BatchTransferFile>();
  let done = 0;
  await forEachConcurrently(files, MAX_COMPARISONS, async (file) => {
    signal.throwIfAborted();
    const target = await readTarget(file).catch(() => undefined); // The transfer itself will report the failure.
    if (target) file.seenTarget = { size: target.size, mtime: target.mtime };
    if (target && policy !== "overwrite" && isSameContent(file, target)) unchanged.add(file);
    onProgress?.(++done, files.length);
  });
  const counts = `共 ${files.length} 个文件，内容一致跳过 ${unchanged.size} 个`;
  debugLog("sftp", `incremental-${spec.direction} 比对完成：${counts}`);
  return files.filter((file) => !unchanged.has(file));
}
