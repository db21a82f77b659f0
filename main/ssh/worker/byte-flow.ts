import type { Readable } from "node:stream";
import type { Bytes } from "../protocol.ts";
import { Flow } from "./flow.ts";

/**
 * Passes a stream on in order, all that has gathered since the last time in one piece, as fast as the core takes it and
 * `send` completes.
 */
export function forwardBytes(
  source: Readable,
  send: (flow: Flow, bytes: Bytes) => unknown,
  maxPieceLength = Number.POSITIVE_INFINITY,
): void {
  const flow = new Flow();
  let isReading = false;
  // Without a length, the stream gives only the first of the pieces that came.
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

/** The library's buffers share memory with whatever else has arrived; only a buffer of its own can be handed over. */
function ownBytes(bytes: Buffer): Bytes {
  const { buffer } = bytes;
  const isWhole = buffer instanceof ArrayBuffer && buffer.byteLength === bytes.length;
  return isWhole ? new Uint8Array(buffer) : new Uint8Array(bytes);
}
