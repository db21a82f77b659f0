/**
 * What the core and the worker thread of an SSH session say to each other.
 *
 * Messages arrive in the order in which they were sent, in both directions. A request carries an `id` that the core
 * never uses twice; everything that answers or belongs to the request repeats it. Sizes and offsets are bytes, rates
 * are bytes per second, `mtime` is in seconds.
 */
import type { Failure } from "../../bridge/error-kinds.ts";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import type { HostKeyInfo } from "../../bridge/records/sessions.ts";
import type { SshAlgorithms } from "../../bridge/records/settings.ts";

/** The connection record with its hosts normalised and its secrets opened. Only the worker holds it in this form. */
export type SshWorkerConfig = ConnectionConfig & { algorithms?: SshAlgorithms };

/** Handed to the worker when its thread starts (`workerData`), or as its first message. */
export interface SshWorkerData {
  sessionId: string;
  config: SshWorkerConfig;
}

/**
 * Contents of files and streams. A sender that is done with the bytes may hand their buffer over with the message
 * (the transfer list of `postMessage`); a receiver sees no difference.
 */
export type Bytes = Uint8Array<ArrayBuffer>;

export interface SftpAttrs {
  size: number;
  /** With the bits of the file's type and, in the low twelve, its permissions. */
  mode: number;
  uid: number;
  gid: number;
  mtime: number;
  isDirectory: boolean;
  isFile: boolean;
  isSymbolicLink: boolean;
}

/** An `SftpListEntry` on its way out of the worker: an array crosses threads several times as fast as two objects. */
export type SftpListRow = [
  filename: string,
  longname: string,
  size: number,
  mode: number,
  uid: number,
  gid: number,
  mtime: number,
];

export interface SftpListEntry {
  /** "." and ".." may be among the names. */
  filename: string;
  /** The server's long listing line: its third and fourth field name the owner and the group. */
  longname: string;
  attrs: SftpAttrs;
}

export interface CompletedSegment {
  start: number;
  size: number;
}

export interface CreationMode {
  /** The permission bits of a file that the request creates. Without them the system chooses. */
  mode?: number;
}

/** Where an interrupted transfer goes on. */
export interface ResumePlan {
  /** So many bytes from the start are already there. */
  startOffset?: number;
  /** Divides the file as the earlier attempt did. */
  segmentCount?: number;
  /** These are skipped, as far as they cover the beginning of a segment; all else is moved again. */
  completedSegments?: CompletedSegment[];
}

// ---------------------------------------------------------------------------------------------------------------
// From the core to the worker
// ---------------------------------------------------------------------------------------------------------------

export type SessionControl =
  | { type: "write"; data: string }
  /** At any time: the size given last before the shell opens is the one it starts with. */
  | { type: "resize"; rows: number; cols: number }
  /** Answers the one open `host-key-verify`. */
  | { type: "host-key-response"; accept: boolean }
  | { type: "disconnect" }
  /** Sends a keepalive request; `keepalive-reply` follows if the server answers. */
  | { type: "keepalive"; id?: number }
  /** No `data` until `resume-data`. The worker lets the server wait meanwhile; nothing is dropped. */
  | { type: "pause-data" }
  | { type: "resume-data" }
  /** Acknowledges so many characters of `data`. The worker sends only so much ahead of this. */
  | { type: "data-ack"; length: number }
  /** This worker's share of the limit, for all its transfers together; 0 for none. */
  | { type: "set-rate-limit"; bytesPerSec: number }
  /** The request has timed out. What the server has not been asked yet is not asked any more. */
  | { type: "give-up"; id: number }
  /** Stops every transfer with this id; each ends with its `sftp-error`. */
  | { type: "sftp-cancel"; transferId: string }
  /** Ends the command that was started with this `cancelId`; its request fails. */
  | { type: "exec-cancel"; cancelId: string };

/** Requests with one reply: `SshRequestResults` names its value. */
export type SshRequest =
  | { type: "exec"; id: number; cmd: string; timeoutMs?: number; cancelId?: string }
  | { type: "sftp-stat" | "sftp-lstat" | "sftp-readlink"; id: number; path: string }
  /** Sets the file's time where the server allows it, and gives what it is then. */
  | { type: "sftp-touch"; id: number; path: string; mtime: number }
  | { type: "sftp-mkdir" | "sftp-unlink" | "sftp-rmdir"; id: number; path: string }
  | { type: "sftp-rename"; id: number; oldPath: string; newPath: string }
  | {
      type: "sftp-setstat";
      id: number;
      path: string;
      attrs: Partial<Pick<SftpAttrs, "mode" | "uid" | "gid" | "mtime">>;
    }
  | { type: "sftp-chmod"; id: number; path: string; mode: number }
  | { type: "sftp-readfile"; id: number; path: string; maxBytes: number }
  | ({ type: "sftp-writefile"; id: number; path: string; content: Bytes } & CreationMode)
  /** Both on one disk. The staging file takes the destination's name in one step, whatever stood there. */
  | { type: "sftp-atomic-replace"; id: number; stagingPath: string; destinationPath: string }
  | { type: "listenForward"; id: number; bindAddr: string; bindPort: number; targetHost: string; targetPort: number }
  /** The port is the one that `listenForward-ready` named. */
  | { type: "unlistenForward"; id: number; bindAddr: string; bindPort: number }
  /** Entries come in `sftp-list-batch`; the reply follows the last of them. */
  | { type: "sftp-list-stream"; id: number; path: string; streamId: string }
  | TransferRequest;

/** `path` is the remote file, `localPath` the local one; both are staging files where the caller stages. */
interface FileTransfer extends CreationMode {
  id: number;
  path: string;
  localPath: string;
  transferId: string;
  /**
   * The size is from a listing, which may be old: a source that has another one by now fails as "changed", or it would
   * arrive without its end. Otherwise one that grows is moved up to the size.
   */
  hasListedSize?: boolean;
}

interface Upload extends FileTransfer {
  /** So much of the file is sent; by default all that it holds when it is opened. */
  size?: number;
  /** The remote file gets this time where the server allows it. */
  mtime?: number;
}

/** What the worker holds in memory as a whole. */
export const SMALL_FILE_LENGTH = 32_000;

interface SmallFile extends FileTransfer {
  /** At most `SMALL_FILE_LENGTH`. */
  size: number;
  /** In seconds; the copy gets this time where that is possible. */
  mtime?: number;
  /** The complete copy takes this name. */
  destinationPath?: string;
}

export type TransferRequest =
  | ({ type: "sftp-put-small" | "sftp-get-small" } & SmallFile)
  | ({ type: "sftp-put" } & Upload)
  /** `replacedPath` is only looked at. */
  | ({ type: "sftp-put-chunked"; replacedPath?: string } & Upload & ResumePlan)
  | ({ type: "sftp-get"; size: number } & FileTransfer & ResumePlan);

/** What the server had once all of a file was sent, as far as it told. */
export interface Uploaded {
  staged?: SftpAttrs | undefined;
  /** Null if there is nothing to replace. */
  replaced?: SftpAttrs | null | undefined;
}

/** The value that a request's promise carries in the core. */
export interface SshRequestResults {
  exec: CommandResult;
  "sftp-stat": SftpAttrs;
  "sftp-lstat": SftpAttrs;
  "sftp-readlink": { target: string };
  "sftp-touch": SftpAttrs;
  "sftp-mkdir": undefined;
  "sftp-unlink": undefined;
  "sftp-rmdir": undefined;
  "sftp-rename": undefined;
  "sftp-setstat": undefined;
  "sftp-chmod": undefined;
  "sftp-readfile": Bytes;
  "sftp-writefile": undefined;
  "sftp-atomic-replace": undefined;
  listenForward: number;
  unlistenForward: undefined;
  "sftp-list-stream": undefined;
  "sftp-put-small": undefined;
  "sftp-get-small": undefined;
  "sftp-put": undefined;
  "sftp-put-chunked": Uploaded;
  "sftp-get": undefined;
}

/** Opens and steers what flows over time. Each carries the id of its stream. */
export type StreamControl =
  /** `start` and `end` are both included. */
  | { type: "sftp-read-range"; id: number; path: string; start: number; end: number }
  | { type: "sftp-read-range-cancel"; id: number }
  | { type: "sftp-list-stream-cancel"; streamId: string }
  | { type: "monitor-shell-open" | "monitor-process-open"; id: number; cmd: string }
  | { type: "monitor-shell-close" | "monitor-process-close" }
  | { type: "forwardOut"; id: number; host: string; port: number; initial?: Bytes }
  | { type: "forwardOut-data"; id: number; data: Bytes }
  /** The local side sends nothing more but still reads. */
  | { type: "forwardOut-end"; id: number }
  /** The local side is gone. */
  | { type: "forwardOut-close"; id: number }
  /** Answers each `FlowMessage` once its receiver is ready for more, also one that nobody wants any more. */
  | { type: "flow-taken"; id: number; size: number };

export type MessageToWorker = SessionControl | SshRequest | StreamControl;

// ---------------------------------------------------------------------------------------------------------------
// From the worker to the core
// ---------------------------------------------------------------------------------------------------------------

export type SessionEvent =
  /** Logged in, and the shell is there. */
  | { type: "connected" }
  | { type: "keepalive-reply"; id?: number }
  | { type: "data"; data: string }
  /** There was never a shell. */
  | ({ type: "error" } & Failure)
  /** The shell ended, or the link was lost (`transportClosed`). */
  | { type: "closed"; exitCode?: number; signal?: string; description?: string; transportClosed?: true }
  /** An unknown key of the server or of a jump host, each under its own host and port, before its login. */
  | ({ type: "host-key-verify" } & HostKeyInfo)
  | { type: "sftp-link-speed"; bps: number }
  /** A line for the debug log. */
  | { type: "debug"; message: string };

export interface CommandResult {
  /** Missing when a signal ended the command. */
  code?: number;
  output: string;
  /** Its beginning, for a message to the user. */
  stderr: string;
}

export type SshReply =
  | ({ type: "exec-result"; id: number } & CommandResult)
  /** Also ends a stream or a transfer with this id. */
  | ({ type: "exec-error"; id: number } & Failure)
  | { type: "sftp-result"; id: number; result?: SshRequestResults[keyof SshRequestResults & `sftp-${string}`] }
  /** `code` is the SFTP status: 2 for a missing path, 3 for a refused one. */
  | ({ type: "sftp-error"; id: number; code?: number } & Failure)
  | { type: "listenForward-ready"; id: number; port: number }
  | { type: "unlistenForward-result"; id: number }
  | ({ type: "listenForward-error" | "unlistenForward-error"; id: number } & Failure);

export interface TransferProgress {
  /** With what was there before. */
  transferred: number;
  /** So many bytes from the file's start have arrived without a gap. */
  contiguous?: number;
  speed?: number;
}

/** Each of these shows that its request still moves. */
export type TransferReport =
  /** `final` ends the request. */
  | ({ type: "sftp-upload-progress"; id: number; final?: true } & TransferProgress)
  | ({ type: "sftp-download-progress"; id: number } & TransferProgress)
  | { type: "sftp-upload-plan" | "sftp-download-plan"; id: number; segmentCount: number }
  | { type: "sftp-upload-segment-done" | "sftp-download-segment-done"; id: number; segStart: number; segSize: number }
  /** Of a document that is read or written whole. */
  | { type: "sftp-moving"; id: number };

/**
 * What a server can send without end. The worker sends only so much of a flow ahead of what the core has taken, and
 * lets the server wait meanwhile.
 */
export type FlowMessage = { flow: { id: number; size: number } } & (
  | { type: "sftp-list-batch"; id: number; streamId: string; rows: SftpListRow[] }
  | { type: "sftp-read-range-data"; id: number; data: Bytes }
  | { type: "monitor-shell-data" | "monitor-process-data"; data: string }
  | { type: "forwardOut-data"; id: number; data: Bytes }
);

export type StreamEvent =
  | { type: "sftp-read-range-end"; id: number }
  | { type: "monitor-shell-ready" | "monitor-process-ready"; id: number }
  | ({ type: "monitor-shell-error" | "monitor-process-error"; id: number } & Failure)
  | { type: "monitor-shell-close" | "monitor-process-close" }
  /** Its channel serves something else for a while; it comes back by itself. */
  | { type: "monitor-shell-interrupted" | "monitor-process-interrupted"; isInterrupted: boolean }
  | { type: "forwardOut-ready"; id: number }
  /** The far side sends nothing more but still reads. */
  | { type: "forwardOut-end"; id: number }
  /** Stop or go on reading the local side. */
  | { type: "forwardOut-pause" | "forwardOut-resume"; id: number }
  /** Both sides are done. */
  | { type: "forwardOut-closed"; id: number }
  | ({ type: "forwardOut-error"; id: number } & Failure);

export type MessageFromWorker = SessionEvent | SshReply | TransferReport | FlowMessage | StreamEvent;
