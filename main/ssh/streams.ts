import { errorFrom } from "../../bridge/error-kinds.ts";
import type { MessageFromWorker } from "./protocol.ts";
import type { SessionRequests } from "./requests.ts";
import type { MessageRoutes, SessionLink } from "./session-table.ts";

type MessageWithId = Extract<MessageFromWorker, { id: number }>;

export interface StreamHandler {
  /** May return a promise for data of a flow. The next data arrive when it has settled. */
  handle(message: MessageWithId): unknown;
  /** Called when the link is lost. */
  fail(error: Error): void;
}

/** Streams between the core and the workers. Each has an id of its own. */
export class SessionStreams {
  readonly #requests: SessionRequests;
  readonly #streams = new Map<number, StreamHandler & { link: SessionLink }>();

  constructor(requests: SessionRequests) {
    this.#requests = requests;
  }

  open(link: SessionLink, handler: StreamHandler): number {
    const id = this.#requests.nextId();
    this.#streams.set(id, { ...handler, link });
    return id;
  }

  /** Messages that still arrive for the stream are ignored. */
  end(id: number): void {
    this.#streams.delete(id);
  }

  failAllOf(link: SessionLink, error: Error): void {
    const lost = [...this.#streams].filter(([, stream]) => stream.link === link);
    for (const [id] of lost) this.#streams.delete(id);
    for (const [, stream] of lost) stream.fail(error);
  }

  #deliver = (message: MessageWithId): unknown => this.#streams.get(message.id)?.handle(message);

  readonly routes = {
    "sftp-read-range-data": this.#deliver,
    "sftp-read-range-end": this.#deliver,
    /** The id belongs to a stream or to a request. */
    "exec-error": (message) => {
      if (this.#streams.has(message.id)) this.#deliver(message);
      else this.#requests.reject(message.id, errorFrom(message));
    },
    "monitor-shell-ready": this.#deliver,
    "monitor-shell-error": this.#deliver,
    "monitor-process-ready": this.#deliver,
    "monitor-process-error": this.#deliver,
    "forwardOut-ready": this.#deliver,
    "forwardOut-data": this.#deliver,
    "forwardOut-end": this.#deliver,
    "forwardOut-pause": this.#deliver,
    "forwardOut-resume": this.#deliver,
    "forwardOut-closed": this.#deliver,
    "forwardOut-error": this.#deliver,
  } satisfies Partial<MessageRoutes>;
}
