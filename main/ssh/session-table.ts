import type { Worker } from "node:worker_threads";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import type { HostKeyInfo, SshSessionStatus } from "../../bridge/records/sessions.ts";
import { sessionUnavailableError } from "./lost-session.ts";
import type { MessageFromWorker, MessageToWorker } from "./protocol.ts";

/** One worker's time with a session. A reconnect puts a new record in the place of the old one. */
export interface SessionConnection {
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
  readonly #connections = new Map<string, SessionConnection>();

  get(sessionId: string): SessionConnection | undefined {
    return this.#connections.get(sessionId);
  }

  all(): SessionConnection[] {
    return [...this.#connections.values()];
  }

  put(connection: SessionConnection): void {
    this.#connections.set(connection.sessionId, connection);
  }

  delete(connection: SessionConnection): boolean {
    return this.isCurrent(connection) && this.#connections.delete(connection.sessionId);
  }

  isCurrent(connection: SessionConnection): boolean {
    return this.#connections.get(connection.sessionId) === connection;
  }

  requireConnected(sessionId: string): SessionConnection {
    const connection = this.#connections.get(sessionId);
    if (!connection) throw sessionUnavailableError("SSH not found");
    if (connection.status !== "connected")
      throw sessionUnavailableError(`SSH status: ${connection.status}`, "尚未连接到服务器");
    return connection;
  }
}

/** Sends a message to the session's worker. One that has ended takes it and does nothing. */
export function post({ worker }: SessionConnection, message: MessageToWorker, transfer?: ArrayBuffer[]): void {
  worker.postMessage(message, transfer);
}

/**
 * What each part of the core does with the worker's messages that concern it. Of a flow the worker sends more once this
 * has returned, or the promise that it returned has settled.
 */
export type MessageRoutes<Type extends MessageFromWorker["type"] = MessageFromWorker["type"]> = {
  [Name in Type]: (message: MessageOf<Name>, connection: SessionConnection) => unknown;
};

export type MessageOf<Name extends MessageFromWorker["type"]> = MessageFromWorker extends infer Message
  ? Message extends { type: infer Names }
    ? Name extends Names
      ? Omit<Message, "type"> & { type: Name }
      : never
    : never
  : never;
