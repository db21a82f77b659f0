import { errorFrom } from "../../bridge/error-kinds.ts";
import type { Bytes } from "./protocol.ts";
import { post, type SessionTable } from "./session-table.ts";
import type { SessionStreams } from "./streams.ts";

export interface ByteRangeConsumer {
  /** Processes the next bytes. Returns false if it cannot take more at once. */
  onData(bytes: Bytes): boolean;
  /** Called after `onData` has returned false. Resolves when there is room again. */
  waitForDrain(): Promise<unknown>;
  signal?: AbortSignal;
}

export function createByteRanges(table: SessionTable, streams: SessionStreams) {
  return {
    /** Reads the bytes from `start` to `end`, both included, as fast as the consumer takes them. */
    async sftpReadRange(
      sessionId: string,
      path: string,
      start: number,
      end: number,
      { onData, waitForDrain, signal }: ByteRangeConsumer,
    ): Promise<void> {
      if (!Number.isSafeInteger(start) || !Number.isSafeInteger(end) || start < 0 || end < start) {
        throw new Error("Invalid SFTP byte range");
      }
      const link = await table.requireShell(sessionId);
      const { promise, resolve, reject } = Promise.withResolvers<void>();
      let hasEnded = false;

      const finish = (settle: () => void) => {
        if (hasEnded) return;
        hasEnded = true;
        streams.end(id);
        signal?.removeEventListener("abort", abort);
        settle();
      };
      const stop = (error: unknown) =>
        finish(() => {
          post(link, { type: "sftp-read-range-cancel", id });
          reject(error);
        });
      const abort = () => stop(abortError("SFTP range read cancelled"));

      const deliver: (bytes: Bytes) => unknown = async (bytes) => {
        try {
          if (!onData(bytes)) await waitForDrain();
        } catch (error) {
          stop(error); // Continuing would leave a gap.
        }
      };

      const id = streams.open(link, {
        handle(message) {
          switch (message.type) {
            case "sftp-read-range-data":
              return deliver(message.data);
            case "sftp-read-range-end":
              return finish(resolve);
            case "exec-error":
              return finish(() => reject(errorFrom(message)));
          }
        },
        fail: (error) => finish(() => reject(error)),
      });
      if (signal?.aborted) {
        abort();
      } else {
        signal?.addEventListener("abort", abort, { once: true });
        post(link, { type: "sftp-read-range", id, path, start, end });
      }
      await promise;
    },
  };
}

function abortError(text: string): Error {
  const error = new Error(text);
  error.name = "AbortError";
  return error;
}
