import { kindOf } from "../../bridge/error-kinds.ts";
import type { ResumePlan, TransferProgress, TransferRequest } from "./protocol.ts";
import type { RequestMessage, SessionRequests } from "./requests.ts";
import { post, type SessionTable } from "./session-table.ts";

/** One file to move. The side that is written is a staging file. */
export interface FileRequest {
  localPath: string;
  remotePath: string;
  /** A source that has grown is moved up to here. */
  size: number;
  /** No other running request may carry it. */
  transferId: string;
  signal: AbortSignal;
  /** Permission bits for the file that is created. */
  mode?: number;
  /** Uploads only: the time to give the file, in seconds. */
  mtime?: number;
  /** Bounds the time in which no transfer of the session moves. */
  timeoutMs?: number;
  onProgress(progress: TransferProgress): void;
}

export interface SegmentedFileRequest extends FileRequest {
  plan?: ResumePlan;
  onPlan?(segmentCount: number): void;
  onSegment?(start: number, size: number): void;
}

type TransferMessage = Extract<RequestMessage, { type: TransferRequest["type"] }>;

/** Asks a session's worker to move the bytes of one file. */
export function createTransferRequests(
  table: SessionTable,
  requests: SessionRequests,
  timeoutForSize: (size: number) => number,
) {
  async function send(sessionId: string, request: SegmentedFileRequest, message: TransferMessage): Promise<void> {
    const { transferId, signal, timeoutMs = timeoutForSize(request.size), onProgress, onPlan, onSegment } = request;
    signal.throwIfAborted();
    const link = table.requireConnected(sessionId);
    const cancel = () => post(link, { type: "sftp-cancel", transferId });
    signal.addEventListener("abort", cancel);
    try {
      await requests.send(sessionId, message, timeoutMs, { transferId, callback: onProgress, onPlan, onSegment });
    } catch (error) {
      // Otherwise the worker would go on writing to a file that is about to be deleted or resumed.
      if (kindOf(error) === "timeout") cancel();
      throw error;
    } finally {
      signal.removeEventListener("abort", cancel);
    }
  }

  const fileOf = ({ remotePath, localPath, transferId, mode }: FileRequest) => ({
    path: remotePath,
    localPath,
    transferId,
    mode,
  });
  const sourceOf = ({ size, mtime }: FileRequest) => ({ size, mtime });

  return {
    sftpPut: (sessionId: string, request: FileRequest) =>
      send(sessionId, request, { type: "sftp-put", ...fileOf(request), ...sourceOf(request) }),
    sftpPutChunked: (sessionId: string, request: SegmentedFileRequest) =>
      send(sessionId, request, { type: "sftp-put-chunked", ...fileOf(request), ...sourceOf(request), ...request.plan }),
    sftpGet: (sessionId: string, request: SegmentedFileRequest) =>
      send(sessionId, request, { type: "sftp-get", ...fileOf(request), size: request.size, ...request.plan }),
  };
}
