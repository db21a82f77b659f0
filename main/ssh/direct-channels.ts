import type { Socket } from "node:net";
import { coreFailure, errorFrom } from "../../bridge/error-kinds.ts";
import type { Bytes } from "./protocol.ts";
import { post, type SessionLink, type SessionTable } from "./session-table.ts";
import type { SessionStreams, StreamHandler } from "./streams.ts";

const OPEN_TIMEOUT_MS = 30_000;
const MAX_BUFFERED_BYTES = 1024 * 1024;

export interface DirectChannelOptions {
  /** Data that the client has already sent. It is written to the channel first. */
  initial?: Buffer;
  /**
   * Called when the channel is open, before more data is exchanged with the client. If this is given and the channel
   * cannot be opened, the client's connection stays open: the caller answers and closes it.
   */
  onOpen?(): void;
}

/** Connections from programs on this computer to addresses that the server can reach. */
export function createDirectChannels(table: SessionTable, streams: SessionStreams) {
  return {
    /**
     * Connects a client to a host and port as seen from the server. Resolves when the channel is open. From then on,
     * each direction ends on its own, and the slower side holds the faster one back.
     */
    async forwardOut(
      sessionId: string,
      host: string,
      port: number,
      socket: Socket,
      { initial, onOpen }: DirectChannelOptions = {},
    ): Promise<void> {
      socket.pause();
      const channel = new DirectChannel(table.requireConnected(sessionId), streams, socket, onOpen);
      await channel.open(host, port, initial);
    },
  };
}

type StreamMessage = Parameters<StreamHandler["handle"]>[0];

/** A client's connection, and the channel that continues it on the server. */
class DirectChannel {
  readonly #link: SessionLink;
  readonly #streams: SessionStreams;
  readonly #socket: Socket;
  readonly #onOpen: (() => void) | undefined;
  readonly #id: number;
  readonly #timer: NodeJS.Timeout;
  readonly #opening = Promise.withResolvers<void>();
  #isOpen = false;
  #hasEnded = false;
  /** Data from the server that arrived before the client may read. */
  #early: Bytes[] = [];
  #earlyBytes = 0;
  #drained: PromiseWithResolvers<void> | undefined;

  constructor(link: SessionLink, streams: SessionStreams, socket: Socket, onOpen: (() => void) | undefined) {
    this.#link = link;
    this.#streams = streams;
    this.#socket = socket;
    this.#onOpen = onOpen;
    this.#id = streams.open(link, {
      handle: (message) => this.#handle(message),
      fail: (error) => this.#close(error),
    });
    const onTimeout = () => this.#abort(coreFailure("forwardOut 超时", { kind: "timeout" }));
    this.#timer = setTimeout(onTimeout, OPEN_TIMEOUT_MS);
    this.#listenToClient();
  }

  open(host: string, port: number, initial?: Buffer): Promise<void> {
    const start = initial && { initial: new Uint8Array(initial) };
    post(this.#link, { type: "forwardOut", id: this.#id, host, port, ...start });
    return this.#opening.promise;
  }

  #listenToClient(): void {
    const socket = this.#socket;
    const id = this.#id;
    let failure: Error | undefined;
    socket.on("data", (read: Buffer<ArrayBuffer>) => {
      if (this.#hasEnded) return;
      // The data usually fills its buffer, which can then be transferred to the worker without being copied.
      const data = read.buffer.byteLength === read.byteLength ? read : new Uint8Array(read);
      post(this.#link, { type: "forwardOut-data", id, data }, [data.buffer]);
    });
    // "end" is emitted even while the socket is paused, so it may come before the channel is open.
    socket.on("end", () => {
      if (this.#isOpen && !this.#hasEnded) post(this.#link, { type: "forwardOut-end", id });
    });
    socket.on("error", (error) => {
      failure = error;
    });
    socket.on("drain", () => this.#noteDrained());
    socket.on("close", () => {
      this.#noteDrained();
      this.#abort(failure ?? coreFailure("本地连接在 forwardOut 握手前关闭"));
    });
  }

  #handle(message: StreamMessage): unknown {
    switch (message.type) {
      case "forwardOut-ready":
        return this.#join();
      case "forwardOut-data":
        return this.#isOpen ? this.#toClient(message.data) : this.#keep(message.data);
      case "forwardOut-end":
        return void this.#socket.end();
      case "forwardOut-pause":
        return void this.#socket.pause();
      case "forwardOut-resume":
        return void (this.#isOpen && this.#socket.resume());
      case "forwardOut-closed":
        return this.#close(coreFailure("forwardOut 在握手前关闭"), { isGraceful: true });
      case "forwardOut-error":
      case "exec-error":
        return this.#close(errorFrom(message));
    }
    return undefined;
  }

  #join(): void {
    this.#isOpen = true;
    clearTimeout(this.#timer);
    this.#onOpen?.();
    for (const bytes of this.#early.splice(0)) void this.#toClient(bytes);
    if (this.#socket.readableEnded) post(this.#link, { type: "forwardOut-end", id: this.#id });
    this.#socket.resume();
    this.#opening.resolve();
  }

  #keep(bytes: Bytes): void {
    this.#early.push(bytes);
    this.#earlyBytes += bytes.length;
    if (this.#earlyBytes > MAX_BUFFERED_BYTES) this.#abort(coreFailure("forwardOut 握手前缓冲超过限制"));
  }

  /** The promise resolves when the client has read the data, or is gone. */
  #toClient(bytes: Bytes): Promise<void> | undefined {
    if (!this.#socket.writable || this.#socket.write(bytes)) return undefined;
    this.#drained ??= Promise.withResolvers();
    return this.#drained.promise;
  }

  #noteDrained(): void {
    this.#drained?.resolve();
    this.#drained = undefined;
  }

  #abort(error: Error): void {
    if (!this.#hasEnded) post(this.#link, { type: "forwardOut-close", id: this.#id });
    this.#close(error);
  }

  /** Ends the channel. After a graceful end, the client still gets the data that it has not read yet. */
  #close(error: Error, { isGraceful = false } = {}): void {
    if (this.#hasEnded) return;
    this.#hasEnded = true;
    clearTimeout(this.#timer);
    this.#streams.end(this.#id);
    this.#opening.reject(error); // Does nothing if the channel has been open.
    if (!this.#isOpen && this.#onOpen) return;
    if (isGraceful) this.#socket.destroySoon();
    else this.#socket.destroy();
  }
}
