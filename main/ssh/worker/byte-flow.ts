import type { Readable } from "node:stream";
import type { Bytes } from "../protocol.ts";
import { Flow } from "./flow.ts";

/**
 * Sends a stream's data to the core, in order. Each piece contains everything that has arrived since the previous one,
 * and is only sent when `send` has completed for that and the core has taken enough.
 */
export function forwardBytes(
  source: Readable,
  send: (flow: Flow, bytes: Bytes) => unknown,
  maxPieceLength = Number.POSITIVE_INFINITY,
): void {
  const flow = new Flow();
  let isReading = false;
  // Without a length, `read` returns only the first of the chunks that have arrived.
  const readAll = (): Buffer | null => source.read(Math.min(source.readableLength, maxPieceLength) || undefined);
  source.on("readable", async () => {
    if (isReading) return;
    isReading = true;
    for (let bytes = readAll(); bytes; bytes = readAll()) {
      await send(flow, ownBytes(bytes));
      if (!flow.hasRoom) await flow.waitForRoom();
    }
    isReading = false;
  });
}

/**
 * Returns bytes that do not share their memory with other data, as the library's buffers do. Only such bytes can be
 * transferred to another thread.
 */
function ownBytes(bytes: Buffer): Bytes {
  const { buffer } = bytes;
  const isWhole = buffer instanceof ArrayBuffer && buffer.byteLength === bytes.length;
  return isWhole ? new Uint8Array(buffer) : new Uint8Array(bytes);
}
