import type { Worker } from "node:worker_threads";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import type { HostKeyInfo, SshSessionStatus } from "../../bridge/records/sessions.ts";
import { sessionUnavailableError } from "./lost-session.ts";
import type { MessageFromWorker, MessageToWorker } from "./protocol.ts";

/** One SSH connection of a session, with the worker that owns it. A reconnect makes a new one. */
export interface SessionLink {
  readonly sessionId: string;
  readonly worker: Worker;
  /** As the session was started: secrets are still sealed. */
  readonly config: ConnectionConfig;
  /** The session came back by itself with this worker. */
  readonly isReconnect: boolean;
  status: SshSessionStatus;
  /** The user or the program has asked for the end. */
  isDisconnecting: boolean;
  /** The worker has ended or is about to; nothing that it still says counts. */
  isRetired: boolean;
  readonly retired: PromiseWithResolvers<void>;
  /** Completes when nothing of a retired worker runs any more. */
  ended?: Promise<unknown>;
  openHostKeyQuestion?: HostKeyInfo;
  /** The latest output: what the server said last tells why it closed. */
  recentOutput: string;
  /** Counts the worker's messages, except those that are unsolicited. */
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
}

/** Sends a message to the session's worker. One that has ended takes it and does nothing. */
export function post({ worker }: SessionLink, message: MessageToWorker, transfer?: ArrayBuffer[]): void {
  worker.postMessage(message, transfer);
}

/**
 * What each part of the core does with the worker's messages that concern it. Of a flow the worker sends more once this
 * has returned, or the promise that it returned has settled.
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
