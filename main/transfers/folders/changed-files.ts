import type { ConflictPolicy } from "../../../bridge/records/transfers.ts";
import { forEachConcurrently } from "../../utils/concurrently.ts";
import { debugLog } from "../../utils/logs.ts";
import type { TransferJob } from "../transfer-job.ts";
import type { BatchTransferFile } from "./trees.ts";

const MAX_COMPARISONS = 32;
/** Some file systems store modification times with a precision of two seconds. */
const MTIME_TOLERANCE_S = 2;

type Version = Pick<BatchTransferFile, "size" | "mtime">;

export const policyComparesContent = (policy: ConflictPolicy): boolean =>
  policy === "incremental" || policy === "mirror";

export const isSameContent = (one: Version, other: Version): boolean =>
  one.size === other.size && one.mtime > 0 && other.mtime > 0 && Math.abs(one.mtime - other.mtime) <= MTIME_TOLERANCE_S;

/** Returns the files whose target differs. `readTarget` returns undefined for a target that is not a regular file. */
export async function filterUnchangedFiles(
  { spec, signal }: TransferJob,
  files: BatchTransferFile[],
  readTarget: (file: BatchTransferFile) => Promise<Version | undefined>,
  onProgress?: (done: number, total: number) => void,
): Promise<BatchTransferFile[]> {
  const unchanged = new Set<BatchTransferFile>();
  let done = 0;
  await forEachConcurrently(files, MAX_COMPARISONS, async (file) => {
    signal.throwIfAborted();
    const target = await readTarget(file).catch(() => undefined); // The transfer itself will report the failure.
    if (target && isSameContent(file, target)) unchanged.add(file);
    onProgress?.(++done, files.length);
  });
  const counts = `共 ${files.length} 个文件，内容一致跳过 ${unchanged.size} 个`;
  debugLog("sftp", `incremental-${spec.direction} 比对完成：${counts}`);
  return files.filter((file) => !unchanged.has(file));
}
