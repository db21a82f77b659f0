import { kindOf } from "../../bridge/error-kinds.ts";
import { waitAtMost } from "../utils/time-limit.ts";
import type { ResumePlan, SshRequestResults, TransferProgress, TransferRequest } from "./protocol.ts";
import type { RequestMessage, SessionRequests } from "./requests.ts";
import { post, type SessionTable } from "./session-table.ts";

/** A drive that does not answer may hold up a worker's end for ever. */
const WORKER_END_TIMEOUT_MS = 1000;

/** One file to move. The side that is written is a staging file. */
export interface FileRequest {
  localPath: string;
  remotePath: string;
  size: number;
  /** The size may be old: a source that has another one by now fails as "changed". One that grows is moved up to it. */
  hasListedSize?: boolean;
  /** No other running request may carry it. */
  transferId: string;
  signal: AbortSignal;
  /** Permission bits for the file that is created. */
  mode?: number;
  /** The time to give the copy, in seconds. Only uploads and small files take it. */
  mtime?: number;
  /** Bounds the time in which no transfer of the session moves. */
  timeoutMs?: number;
  onProgress(progress: TransferProgress): void;
}

export interface SmallFileRequest extends FileRequest {
  /** The name that the complete staging file takes. */
  destinationPath?: string | undefined;
}

export interface SegmentedFileRequest extends FileRequest {
  plan?: ResumePlan;
  onPlan?(segmentCount: number): void;
  onSegment?(start: number, size: number): void;
  /** What the complete file is to replace. */
  replacedPath?: string;
}

type TransferMessage = Extract<RequestMessage, { type: TransferRequest["type"] }>;

/** Asks a session's worker to move the bytes of one file. */
export function createTransferRequests(
  table: SessionTable,
  requests: SessionRequests,
  timeoutForSize: (size: number) => number,
) {
  async function send<Message extends TransferMessage>(
    sessionId: string,
    request: SegmentedFileRequest,
    message: Message,
  ): Promise<SshRequestResults[Message["type"]]> {
    const { transferId, signal, timeoutMs = timeoutForSize(request.size), onProgress, onPlan, onSegment } = request;
    signal.throwIfAborted();
    const link = table.requireConnected(sessionId);
    const cancel = () => post(link, { type: "sftp-cancel", transferId });
    signal.addEventListener("abort", cancel);
    try {
      const route = { transferId, callback: onProgress, onPlan, onSegment };
      return await requests.send(sessionId, message, timeoutMs, route);
    } catch (error) {
      // Otherwise the worker would go on writing to a file that is about to be deleted or resumed.
      if (kindOf(error) === "timeout") cancel();
      // Until a lost worker has ended, it may still write to such a file.
      await waitAtMost(WORKER_END_TIMEOUT_MS, Promise.resolve(link.ended));
      throw error;
    } finally {
      signal.removeEventListener("abort", cancel);
    }
  }

  const fileOf = ({ remotePath, localPath, transferId, mode, hasListedSize }: FileRequest) => ({
    path: remotePath,
    localPath,
    transferId,
    mode,
    hasListedSize,
  });
  const sourceOf = ({ size, mtime }: FileRequest) => ({ size, mtime });

  const sendSmall = (sessionId: string, request: SmallFileRequest, type: "sftp-put-small" | "sftp-get-small") =>
    send(sessionId, request, {
      ...{ type, ...fileOf(request), ...sourceOf(request) },
      destinationPath: request.destinationPath,
    });

  return {
    /** Of at most `SMALL_FILE_LENGTH` bytes. */
    sftpPutSmall: (sessionId: string, request: SmallFileRequest) => sendSmall(sessionId, request, "sftp-put-small"),
    sftpGetSmall: (sessionId: string, request: SmallFileRequest) => sendSmall(sessionId, request, "sftp-get-small"),
    sftpPut: (sessionId: string, request: FileRequest) =>
      send(sessionId, request, { type: "sftp-put", ...fileOf(request), ...sourceOf(request) }),
    sftpPutChunked: (sessionId: string, request: SegmentedFileRequest) =>
      send(sessionId, request, {
        ...{ type: "sftp-put-chunked", ...fileOf(request), ...sourceOf(request), ...request.plan },
        replacedPath: request.replacedPath,
      }),
    sftpGet: (sessionId: string, request: SegmentedFileRequest) =>
      send(sessionId, request, { type: "sftp-get", ...fileOf(request), size: request.size, ...request.plan }),
  };
}
