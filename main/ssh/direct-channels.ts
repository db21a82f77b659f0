import type { Socket } from "node:net";
import { coreFailure, errorFrom } from "../../bridge/error-kinds.ts";
import type { Bytes } from "./protocol.ts";
import { post, type SessionTable } from "./session-table.ts";
import type { SessionStreams } from "./streams.ts";

const OPEN_TIMEOUT_MS = 30_000;
const MAX_BUFFERED_BYTES = 1024 * 1024;

export interface DirectChannelOptions {
  /** What the client has sent already. It goes into the channel first. */
  initial?: Buffer;
  /**
   * Called when the channel is open, before the client reads or sends anything more. With it the client's connection
   * stays open when the channel does not come about: the caller answers and closes it.
   */
  onOpen?(): void;
}

/** Connections of this machine's programs that go on from the server. */
export function createDirectChannels(table: SessionTable, streams: SessionStreams) {
  return {
    /**
     * Joins a client's connection to a host and port as the server sees them. Settles when the channel is open; from
     * then on each direction ends by itself, and the slower side holds the faster one back.
     */
    async forwardOut(
      sessionId: string,
      host: string,
      port: number,
      socket: Socket,
      { initial, onOpen }: DirectChannelOptions = {},
    ): Promise<void> {
      socket.pause();
      const link = table.requireConnected(sessionId);
      const { promise, resolve, reject } = Promise.withResolvers<void>();
      let isOpen = false;
      let hasEnded = false;
      const buffered: Bytes[] = [];
      let bufferedBytes = 0;

      /** The channel is of no more use. What the client has not read yet still reaches it, when it ended in order. */
      const close = (error: Error, { isGraceful = false } = {}) => {
        if (hasEnded) return;
        hasEnded = true;
        clearTimeout(timer);
        streams.end(id);
        reject(error); // Does nothing once the channel has been open.
        if (!isOpen && onOpen) return;
        if (isGraceful) socket.destroySoon();
        else socket.destroy();
      };

      const abort = (error: Error) => {
        if (!hasEnded) post(link, { type: "forwardOut-close", id });
        close(error);
      };

      /** Settles when the client has taken what it was sent, or is gone. */
      let drained: PromiseWithResolvers<void> | undefined;
      const toClient = (bytes: Bytes): unknown => {
        if (!socket.writable || socket.write(bytes)) return undefined;
        drained ??= Promise.withResolvers();
        return drained.promise;
      };
      const noteDrained = () => {
        drained?.resolve();
        drained = undefined;
      };
      const hold = (bytes: Bytes) => {
        buffered.push(bytes);
        bufferedBytes += bytes.length;
        if (bufferedBytes <= MAX_BUFFERED_BYTES) return;
        abort(coreFailure("forwardOut 握手前缓冲超过限制"));
      };
      const open = () => {
        isOpen = true;
        clearTimeout(timer);
        onOpen?.();
        for (const bytes of buffered.splice(0)) void toClient(bytes);
        if (socket.readableEnded) post(link, { type: "forwardOut-end", id });
        socket.resume();
        resolve();
      };

      const id = streams.open(link, {
        handle(message) {
          switch (message.type) {
            case "forwardOut-ready":
              return open();
            case "forwardOut-data":
              return isOpen ? toClient(message.data) : hold(message.data);
            case "forwardOut-end":
              return void socket.end();
            case "forwardOut-pause":
              return void socket.pause();
            case "forwardOut-resume":
              return void (isOpen && socket.resume());
            case "forwardOut-closed":
              return close(coreFailure("forwardOut 在握手前关闭"), { isGraceful: true });
            case "forwardOut-error":
            case "exec-error":
              return close(errorFrom(message));
          }
        },
        fail: close,
      });
      const timer = setTimeout(() => abort(coreFailure("forwardOut 超时", { kind: "timeout" })), OPEN_TIMEOUT_MS);

      const send = (message: Parameters<typeof post>[1], transfer?: ArrayBuffer[]) => {
        if (!hasEnded) post(link, message, transfer);
      };
      let failure: Error | undefined;
      socket.on("data", (read: Buffer<ArrayBuffer>) => {
        // The bytes of a read mostly fill a buffer of their own, which changes hands without being copied.
        const data = read.buffer.byteLength === read.byteLength ? read : new Uint8Array(read);
        send({ type: "forwardOut-data", id, data }, [data.buffer]);
      });
      // Also a connection that is not being read tells of its end, and that may be before the channel is open.
      socket.on("end", () => isOpen && send({ type: "forwardOut-end", id }));
      socket.on("error", (error) => {
        failure = error;
      });
      socket.on("drain", noteDrained).on("close", noteDrained);
      socket.on("close", () => abort(failure ?? coreFailure("本地连接在 forwardOut 握手前关闭")));
      post(link, { type: "forwardOut", id, host, port, ...(initial && { initial: new Uint8Array(initial) }) });
      await promise;
    },
  };
}
