import { kindOf } from "../../bridge/error-kinds.ts";
import { waitAtMost } from "../utils/time-limit.ts";
import type { ResumePlan, SshRequestResults, TransferProgress, TransferRequest } from "./protocol.ts";
import type { RequestMessage, SessionRequests } from "./requests.ts";
import { post, type SessionTable } from "./session-table.ts";

/** How long to wait for the end of a lost worker. A drive that does not answer could delay that for ever. */
const WORKER_END_TIMEOUT_MS = 1000;

/** A file to transfer. The side that is written is a staging file. */
export interface FileRequest {
  localPath: string;
  remotePath: string;
  size: number;
  /**
   * Whether `size` comes from a listing, which may be outdated. If the source has another size by now, or changes while
   * it is read, the transfer then fails as "changed". Otherwise, it is copied as it is, up to `size`.
   */
  hasListedSize?: boolean;
  /** Unique among the running requests. */
  transferId: string;
  signal: AbortSignal;
  /** The permission bits for the file that is created. */
  mode?: number;
  /**
   * The source's modification time in seconds, which uploads and small files give to the copy. A larger file that gets
   * another time while it is downloaded has been rewritten.
   */
  mtime?: number;
  /** The request fails if no transfer of the session makes progress for this time. */
  timeoutMs?: number;
  onProgress(progress: TransferProgress): void;
}

export interface SmallFileRequest extends FileRequest {
  /** The complete staging file is renamed to this path. */
  destinationPath?: string | undefined;
}

export interface SegmentedFileRequest extends FileRequest {
  plan?: ResumePlan;
  onPlan?(segmentCount: number): void;
  onSegment?(start: number, size: number): void;
  /** The file that the complete staging file will replace. */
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
    const link = await table.requireShell(sessionId, signal);
    const cancel = () => post(link, { type: "sftp-cancel", transferId });
    signal.addEventListener("abort", cancel);
    try {
      const route = { transferId, callback: onProgress, onPlan, onSegment };
      return await requests.send(sessionId, message, timeoutMs, route);
    } catch (error) {
      // Otherwise, the worker would continue to write to a file that is about to be deleted or resumed.
      if (kindOf(error) === "timeout") cancel();
      // A lost worker may also write to such a file until it has ended.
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

  const smallFileOf = (request: SmallFileRequest) => ({
    ...fileOf(request),
    ...sourceOf(request),
    destinationPath: request.destinationPath,
  });

  return {
    /** For files of at most `SMALL_FILE_LENGTH` bytes. */
    sftpPutSmall: (sessionId: string, request: SmallFileRequest) =>
      send(sessionId, request, { type: "sftp-put-small", ...smallFileOf(request) }),
    sftpGetSmall: (sessionId: string, request: SmallFileRequest) =>
      send(sessionId, request, { type: "sftp-get-small", ...smallFileOf(request) }),
    sftpPut: (sessionId: string, request: FileRequest) =>
      send(sessionId, request, { type: "sftp-put", ...fileOf(request), ...sourceOf(request) }),
    sftpPutChunked: (sessionId: string, request: SegmentedFileRequest) =>
      send(sessionId, request, {
        ...{ type: "sftp-put-chunked", ...fileOf(request), ...sourceOf(request), ...request.plan },
        replacedPath: request.replacedPath,
      }),
    sftpGet: (sessionId: string, request: SegmentedFileRequest) =>
      send(sessionId, request, { type: "sftp-get", ...fileOf(request), ...sourceOf(request), ...request.plan }),
  };
}
