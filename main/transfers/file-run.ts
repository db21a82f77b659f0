import { setTimeout as sleep } from "node:timers/promises";
import { coreFailure, kindOf, textForUser } from "../../bridge/error-kinds.ts";
import type { SegmentedFileRequest } from "../ssh/transfer-requests.ts";
import { syncFile } from "../utils/drive-files.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { discardRecord } from "./resumable-transfers.ts";
import { type Remarks, type TransferJob, withRemarks } from "./transfer-job.ts";
import { type StoredTransfer, transferStore } from "./transfer-store.ts";

const SPEED_INTERVAL_MS = 300;
const RECORD_INTERVAL_MS = 3000;

/** The state of a running single-file transfer. Copies of it are stored, so that the transfer can be resumed. */
export type TransferState = Omit<StoredTransfer, "status" | "lastUpdatedAt"> & { stagingPath: string };

/** The part of a request to the worker that is the same for uploads and downloads. */
export type FileProgress = Omit<SegmentedFileRequest, "localPath" | "remotePath">;

/** The state of a transfer that has not transferred anything yet. */
export function initialState(
  { spec }: TransferJob,
  file: Pick<TransferState, "localPath" | "destinationPath" | "stagingPath" | "remoteSize" | "remoteMtime">,
): TransferState {
  const { id, sessionId, connectionId, remotePath, direction, seenTarget } = spec;
  const nothingDone = { completedSegments: [], singleStreamOffset: 0, startedAt: Date.now() };
  return { id, sessionId, connectionId, remotePath, direction, seenTarget, ...file, ...nothingDone };
}

/**
 * Repeats the transfer once if its source has changed while it was read, so that the copy has one state of it. What
 * changes all the time is then taken as it is.
 */
export const retryIfChanged = (transfer: (hasListedSize: boolean) => Promise<void>): Promise<void> =>
  transfer(true).catch((error) => (kindOf(error) === "changed" ? transfer(false) : Promise.reject(error)));

export const sourceWasChanging = (path: string): string =>
  textForUser(coreFailure("源文件在传输期间有变化，已按当时的内容传输: {}", { values: [path] }));

/**
 * Runs `transfer` and reports its progress. After a failure, the staging file and the record are both kept, or both
 * removed.
 */
export async function runFileTransfer(
  job: TransferJob,
  state: TransferState,
  transfer: (progress: FileProgress) => Promise<Remarks>,
): Promise<void> {
  const { remoteSize: size, singleStreamOffset: resumeOffset } = state;
  job.report({ status: "transferring", size, transferred: resumeOffset, resumeOffset, startedAt: Date.now() });

  const isKept = (error?: unknown) => {
    if (job.stopReason === "pause" || job.stopReason === "cancel") return job.stopReason === "pause";
    if (kindOf(error) === "changed") return false;
    const mayContinue = job.stopReason !== undefined || state.direction === "download" || kindOf(error) === "timeout";
    return mayContinue && state.singleStreamOffset > 0;
  };
  const save = () => {
    const status = job.stopReason === "pause" ? "paused" : "interrupted";
    transferStore.save({ ...structuredClone(state), status });
    debugLog("sftp", `saved ${status} ${state.direction} ${state.id} offset=${state.singleStreamOffset}`);
  };
  // Saved before the staging file is created, so that the file can be found even if the program is killed.
  transferStore.save({ ...structuredClone(state), status: "interrupted" });
  const stopRecording = recordRegularly(state);
  // Recorded as soon as the job is stopped, because a program that quits does not wait long for `transfer` to fail.
  const recordStop = () => {
    stopRecording();
    if (isKept()) save();
    else transferStore.expire(state.id);
  };
  job.signal.addEventListener("abort", recordStop);
  if (job.signal.aborted) recordStop();
  let remarks: Remarks;
  try {
    remarks = await transfer(trackProgress(job, state)).finally(stopRecording);
  } catch (error) {
    // The user may have cancelled the transfer while it was waiting for a drive that did not answer.
    if (isKept(error) && transferStore.isValid(state.id)) save();
    else await discardRecord(state);
    throw error;
  } finally {
    job.signal.removeEventListener("abort", recordStop);
  }
  transferStore.remove(state.id);
  job.complete({ size: state.remoteSize, transferred: state.remoteSize, ...withRemarks(remarks) });
}

/** Saves a record at intervals, so that little has to be transferred again if the program is killed. */
function recordRegularly(state: TransferState): () => void {
  let isRunning = true;
  const record = async () => {
    if (state.singleStreamOffset === 0) return;
    const reached = structuredClone(state);
    // After a power failure, the record must not list bytes that were never written to the disk.
    if (state.direction === "download") await syncFile(state.stagingPath);
    if (isRunning) transferStore.save({ ...reached, status: "interrupted" });
  };
  const recordNext = async () => {
    await sleep(RECORD_INTERVAL_MS, undefined, { ref: false });
    if (!isRunning) return;
    await record().catch((error) => debugLog("sftp", `failed to record ${state.id}: ${messageOf(error)}`));
    void recordNext();
  };
  void recordNext();
  return () => {
    isRunning = false;
  };
}

function trackProgress(job: TransferJob, state: TransferState): FileProgress {
  const measureSpeed = speedMeter();
  // The offset is only a count, since blocks arrive in any order. Without a number of segments, the worker would skip
  // everything before it; with one, it skips only the completed segments.
  const { singleStreamOffset: startOffset, segmentCount = 1, completedSegments } = state;
  const addSegment = (start: number, size: number) => {
    const known = state.completedSegments.find((segment) => segment.start === start);
    if (known) known.size = Math.max(known.size, size);
    else if (size > 0) state.completedSegments.push({ start, size });
  };
  return {
    transferId: state.id,
    size: state.remoteSize,
    signal: job.signal,
    plan: startOffset > 0 ? { startOffset, segmentCount, completedSegments } : {},
    onPlan: (count) => Object.assign(state, { segmentCount: count }),
    onSegment: addSegment,
    onProgress({ transferred, contiguous = 0 }) {
      addSegment(0, contiguous);
      state.singleStreamOffset = Math.max(state.singleStreamOffset, Math.min(transferred, state.remoteSize));
      job.report({ transferred: state.singleStreamOffset, speed: measureSpeed(transferred) });
    },
  };
}

/** Returns a function that calculates the current speed in bytes per second, over intervals of `SPEED_INTERVAL_MS`. */
function speedMeter(): (transferred: number) => number {
  let reference: { time: number; transferred: number } | undefined;
  let speed = 0;
  return (transferred) => {
    const time = performance.now();
    reference ??= { time, transferred };
    const elapsedMs = time - reference.time;
    if (elapsedMs >= SPEED_INTERVAL_MS) {
      speed = (Math.max(0, transferred - reference.transferred) * 1000) / elapsedMs;
      reference = { time, transferred };
    }
    return speed;
  };
}
