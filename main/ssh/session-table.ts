import type { Worker } from "node:worker_threads";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import type { HostKeyInfo, LoginQuestion, SshSessionStatus } from "../../bridge/records/sessions.ts";
import { sessionUnavailableError } from "./lost-session.ts";
import type { MessageFromWorker, MessageToWorker } from "./protocol.ts";
import type { ShellWatch } from "./shell-watch.ts";

/** What the worker has asked the user, by the event that reports it. */
export type UserQuestion = ["host-key-verify", HostKeyInfo] | ["login-question", LoginQuestion];

/** One SSH connection of a session, with the worker that owns it. A reconnect makes a new one. */
export interface SessionLink {
  readonly sessionId: string;
  readonly worker: Worker;
  /** The record that the session was started with, in which the secrets are still encrypted. */
  readonly config: ConnectionConfig;
  /** Whether the link comes from an automatic reconnect. */
  readonly isReconnect: boolean;
  status: SshSessionStatus;
  connectedAt?: number;
  /** Whether the user or the program has requested the end of the link. */
  isDisconnecting: boolean;
  /** Whether the worker has ended or is about to. Its messages are ignored from then on. */
  isRetired: boolean;
  readonly retired: PromiseWithResolvers<void>;
  /** Resolves when the thread of a retired worker has ended. */
  ended?: Promise<unknown>;
  openQuestion?: UserQuestion;
  /** The latest output. It may tell why the server closed the connection. */
  recentOutput: string;
  /** Whatever needs a channel besides the terminal's has to wait until this is ready. */
  readonly shell: ShellWatch;
  /** Whether anything besides the terminal has got an answer. */
  hasAnswered: boolean;
  /** Counts the worker's messages, except those that it sends without being asked. */
  activityCount: number;
  connectTimer?: NodeJS.Timeout;
  watchdogTimer?: NodeJS.Timeout;
}

/** Every session that the core knows, in the order in which they were opened. */
export class SessionTable {
  readonly #links = new Map<string, SessionLink>();

  get(sessionId: string): SessionLink | undefined {
    return this.#links.get(sessionId);
  }

  all(): SessionLink[] {
    return [...this.#links.values()];
  }

  put(link: SessionLink): void {
    this.#links.set(link.sessionId, link);
  }

  delete(link: SessionLink): boolean {
    return this.isCurrent(link) && this.#links.delete(link.sessionId);
  }

  isCurrent(link: SessionLink): boolean {
    return this.#links.get(link.sessionId) === link;
  }

  requireConnected(sessionId: string): SessionLink {
    const link = this.#links.get(sessionId);
    if (!link) throw sessionUnavailableError("SSH not found");
    if (link.status !== "connected") throw sessionUnavailableError(`SSH status: ${link.status}`, "尚未连接到服务器");
    return link;
  }

  /** For whatever needs a channel besides the terminal's. */
  async requireShell(sessionId: string, signal?: AbortSignal): Promise<SessionLink> {
    const link = this.requireConnected(sessionId);
    await link.shell.ready;
    signal?.throwIfAborted();
    return link;
  }
}

/** Sends a message to the session's worker. Does nothing if the worker has ended. */
export function post({ worker }: SessionLink, message: MessageToWorker, transfer?: ArrayBuffer[]): void {
  worker.postMessage(message, transfer);
}

/**
 * The handlers that a part of the core provides for the worker's messages. The worker sends the next data of a flow
 * when the handler has returned, or when the promise that it returned has settled.
 */
export type MessageRoutes<Type extends MessageFromWorker["type"] = MessageFromWorker["type"]> = {
  [Name in Type]: (message: MessageOf<Name>, link: SessionLink) => unknown;
};

export type MessageOf<Name extends MessageFromWorker["type"]> = MessageFromWorker extends infer Message
  ? Message extends { type: infer Names }
    ? Name extends Names
      ? Omit<Message, "type"> & { type: Name }
      : never
    : never
  : never;
