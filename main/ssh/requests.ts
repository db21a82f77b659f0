import { coreFailure, errorFrom } from "../../bridge/error-kinds.ts";
import { debugLog } from "../utils/logs.ts";
import type { MessageToWorker, SshRequest, SshRequestResults, TransferReport, TransferRequest } from "./protocol.ts";
import { type MessageRoutes, post, type SessionLink, type SessionTable } from "./session-table.ts";

export const REQUEST_TIMEOUT_MS = 30_000;
/** How long to wait for the answer to a probe before the request fails. */
const MAX_LINE_DELAY_MS = 30_000;

type WithoutId<Message> = Message extends { id: number } ? Omit<Message, "id"> : never;
export type RequestMessage = WithoutId<SshRequest>;
type ResultOf<Message extends RequestMessage> = SshRequestResults[Message["type"]];

/** Receives the progress of a transfer. */
export interface TransferProgressRoute {
  transferId: string;
  callback(report: Extract<TransferReport, { transferred: number }>): void;
  onSegment?(start: number, size: number): void;
  /** The number of segments that the file is divided into. */
  onPlan?(segmentCount: number): void;
}

interface PendingRequest {
  readonly link: SessionLink;
  readonly kind: RequestMessage["type"];
  timer: NodeJS.Timeout;
  /** Starts the time limit until the next message about the request. */
  startTimer(): NodeJS.Timeout;
  /** Set while the time limit stands still until a probe has been answered. */
  onProbeReply?: (() => void) | undefined;
  readonly route?: TransferProgressRoute;
  resolve(value: unknown): void;
  reject(error: Error): void;
}

export interface RequestObserver {
  sending(link: SessionLink, kind: RequestMessage["type"]): void;
  settled(link: SessionLink, kind: RequestMessage["type"]): void;
}

/** The requests that wait for an answer from a worker, each with its time limit. */
export class SessionRequests {
  readonly #table: SessionTable;
  readonly #pending = new Map<number, PendingRequest>();
  readonly #observers: RequestObserver[] = [];
  /** Counts the progress reports and results of all transfers of a link. */
  readonly #transferActivity = new WeakMap<SessionLink, number>();
  #lastId = 0;

  constructor(table: SessionTable) {
    this.#table = table;
  }

  observe(observer: RequestObserver): void {
    this.#observers.push(observer);
  }

  /** Returns an id for a request or a stream. None is used twice. */
  nextId(): number {
    this.#lastId += 1;
    return this.#lastId;
  }

  /** Fails at once if the session is not connected, and as a "timeout" if no answer arrives in time. */
  async send<const Message extends RequestMessage>(
    sessionId: string,
    message: Message,
    timeoutMs = REQUEST_TIMEOUT_MS,
    route?: TransferProgressRoute,
  ): Promise<ResultOf<Message>> {
    const link = this.#table.requireConnected(sessionId);
    if (!link.shell.isReady && !KINDS_WITHOUT_CHANNEL.has(message.type)) await link.shell.ready;
    const id = this.nextId();
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    const startTimer = () =>
      isTransfer(message.type) ? this.#startTransferTimer(id, link, timeoutMs) : this.#startTimer(id, link, timeoutMs);
    const timer = startTimer();
    this.#pending.set(id, { link, kind: message.type, timer, startTimer, route, resolve, reject });
    for (const observer of this.#observers) observer.sending(link, message.type);
    post(link, { ...message, id } as unknown as MessageToWorker);
    return (await promise) as ResultOf<Message>;
  }

  /**
   * On a slow line, an answer may have to wait behind other data. So after half of the time a probe is sent, and the
   * other half begins only when that has been answered.
   */
  #startTimer(id: number, link: SessionLink, timeoutMs: number): NodeJS.Timeout {
    return setTimeout(() => {
      const request = this.#pending.get(id);
      if (!request) return;
      request.timer = setTimeout(() => this.#timeOut(id), MAX_LINE_DELAY_MS);
      request.onProbeReply = () => {
        clearTimeout(request.timer);
        request.timer = setTimeout(() => this.#timeOut(id), timeoutMs / 2);
      };
      post(link, { type: "keepalive", id });
    }, timeoutMs / 2);
  }

  /**
   * On a slow line, a file may have to wait for others. So the request times out only if no transfer of the link makes
   * progress. The time is counted in two halves: on some systems timers go on while the computer sleeps, and end when it
   * wakes up, before anything that arrives is read.
   */
  #startTransferTimer(id: number, link: SessionLink, timeoutMs: number): NodeJS.Timeout {
    const activity = this.#transferActivity.get(link);
    const waitHalf = (onSilence: () => void) =>
      setTimeout(() => {
        if (this.#transferActivity.get(link) === activity) onSilence();
        else this.touch(id);
      }, timeoutMs / 2);
    return waitHalf(() => {
      const request = this.#pending.get(id);
      if (request) request.timer = waitHalf(() => this.#timeOut(id));
    });
  }

  #timeOut(id: number): void {
    const request = this.#pending.get(id);
    if (!request) return;
    post(request.link, { type: "give-up", id });
    const mayStillHappen = CHANGING_KINDS.has(request.kind);
    this.reject(
      id,
      coreFailure(mayStillHappen ? "服务器没有及时应答，操作可能仍会执行" : "服务器没有及时应答", { kind: "timeout" }),
    );
  }

  /** Restarts the time limit of a request, because a message about it has arrived. */
  touch(id: number): void {
    const request = this.#pending.get(id);
    if (!request) return;
    clearTimeout(request.timer);
    request.onProbeReply = undefined;
    request.timer = request.startTimer();
  }

  /** Stops the time limit of a request until `touch` is called. */
  suspendTimeout(id: number): void {
    const request = this.#pending.get(id);
    if (!request) return;
    clearTimeout(request.timer);
    request.onProbeReply = undefined;
  }

  /** Does nothing if the request is no longer open: late answers are ignored. */
  resolve(id: number, value?: unknown): void {
    this.#noteTransferActivity(id);
    this.#settle(id)?.resolve(value);
  }

  reject(id: number, error: Error): void {
    this.#settle(id)?.reject(error);
  }

  hasOpen(link: SessionLink): boolean {
    return this.#pending.values().some((request) => request.link === link);
  }

  rejectAllOf(link: SessionLink, error: Error): void {
    const lost = [...this.#pending].filter(([, request]) => request.link === link);
    if (lost.length === 0) return;
    for (const [id] of lost) this.reject(id, error);
    const kinds = [...new Set(lost.map(([, { kind }]) => kind))].join(",");
    debugLog(
      "ssh",
      `reject pending: reason=${error.message} sessionId=${link.sessionId} count=${lost.length} kinds=${kinds}`,
    );
  }

  #settle(id: number): PendingRequest | undefined {
    const request = this.#pending.get(id);
    if (!request) return undefined;
    clearTimeout(request.timer);
    this.#pending.delete(id);
    for (const observer of this.#observers) observer.settled(request.link, request.kind);
    return request;
  }

  #noteTransferActivity(id: number): void {
    const request = this.#pending.get(id);
    if (!request || !isTransfer(request.kind)) return;
    this.#transferActivity.set(request.link, (this.#transferActivity.get(request.link) ?? 0) + 1);
  }

  #progress = (report: Extract<TransferReport, { transferred: number }>): void => {
    const route = this.#pending.get(report.id)?.route;
    if (!route) return;
    this.#noteTransferActivity(report.id);
    this.touch(report.id);
    route.callback(report);
  };

  readonly routes = {
    "keepalive-reply": ({ id }) => {
      const request = id === undefined ? undefined : this.#pending.get(id);
      request?.onProbeReply?.();
    },
    "exec-result": ({ id, code, output, stderr }) => this.resolve(id, { code, output, stderr }),
    "sftp-result": ({ id, result }) => this.resolve(id, result),
    "sftp-error": ({ id, code, ...failure }) =>
      this.reject(id, Object.assign(errorFrom(failure), code === undefined ? {} : { code })),
    "listenForward-ready": ({ id, port }) => this.resolve(id, port),
    "listenForward-error": ({ id, ...failure }) => this.reject(id, errorFrom(failure)),
    "unlistenForward-result": ({ id }) => this.resolve(id),
    "unlistenForward-error": ({ id, ...failure }) => this.reject(id, errorFrom(failure)),
    "sftp-download-progress": this.#progress,
    "sftp-upload-progress": (report) => {
      this.#progress(report);
      if (report.final) this.resolve(report.id);
    },
    "sftp-moving": ({ id }) => this.touch(id),
    "sftp-upload-plan": ({ id, segmentCount }) => this.#plan(id, segmentCount),
    "sftp-download-plan": ({ id, segmentCount }) => this.#plan(id, segmentCount),
    "sftp-upload-segment-done": ({ id, segStart, segSize }) => this.#segment(id, segStart, segSize),
    "sftp-download-segment-done": ({ id, segStart, segSize }) => this.#segment(id, segStart, segSize),
  } satisfies Partial<MessageRoutes>;

  #plan(id: number, segmentCount: number): void {
    this.touch(id);
    this.#pending.get(id)?.route?.onPlan?.(segmentCount);
  }

  #segment(id: number, start: number, size: number): void {
    this.touch(id);
    this.#pending.get(id)?.route?.onSegment?.(start, size);
  }
}

const KINDS_WITHOUT_CHANNEL: ReadonlySet<string> = new Set<RequestMessage["type"]>([
  "listenForward",
  "unlistenForward",
]);

/** Requests that change something on the server. That may still happen after they have timed out. */
const CHANGING_KINDS: ReadonlySet<string> = new Set<SshRequest["type"]>([
  "exec",
  "sftp-mkdir",
  "sftp-unlink",
  "sftp-rmdir",
  "sftp-rename",
  "sftp-setstat",
  "sftp-chmod",
  "sftp-writefile",
  "sftp-atomic-replace",
]);

const TRANSFER_KINDS: ReadonlySet<string> = new Set<TransferRequest["type"]>([
  "sftp-put-small",
  "sftp-get-small",
  "sftp-put",
  "sftp-put-chunked",
  "sftp-get",
]);

export const isTransfer = (kind: RequestMessage["type"]): boolean => TRANSFER_KINDS.has(kind);
