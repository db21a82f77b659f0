import { call } from "./call.ts";
import { failureOf } from "./error-text.ts";
import { Flow } from "./flow.ts";
import { type Handlers, type MessageOf, post } from "./messages.ts";
import { RemoteFile } from "./remote-file.ts";
import type { SftpLanes } from "./sftp-lanes.ts";

/** Small enough that a player gets its first picture soon. */
const PIECE_LENGTH = 64 * 1024;
const PIECES_IN_FLIGHT = 32;

/** Parts of files for a reader that takes them in order and at its own pace. */
export function readRanges(lanes: SftpLanes): Handlers<"sftp-read-range" | "sftp-read-range-cancel"> {
  const running = new Map<number, AbortController>();

  async function read({ id, path, start, end }: MessageOf<"sftp-read-range">): Promise<void> {
    const stop = new AbortController();
    running.set(id, stop);
    const { signal } = stop;
    const flow = new Flow();
    const file = RemoteFile.toRead(path);
    const readPiece = (position: number) =>
      lanes.block("down", PIECE_LENGTH, async (lane) => {
        const bytes = new Uint8Array(Math.min(PIECE_LENGTH, end + 1 - position));
        if (signal.aborted) return bytes;
        const handle = await file.on(lane);
        const piece = Buffer.from(bytes.buffer);
        for (let done = 0; done < piece.length; ) {
          const count = await call<number>((answer) =>
            lane.sftp.read(handle, piece, done, piece.length - done, position + done, answer),
          );
          if (count === 0) throw new Error("The remote file became shorter while it was read");
          done += count;
        }
        return bytes;
      });

    try {
      const pieces: Promise<Uint8Array<ArrayBuffer>>[] = [];
      let next = start;
      while (next <= end || pieces.length > 0) {
        for (; next <= end && pieces.length < PIECES_IN_FLIGHT; next += PIECE_LENGTH) {
          const piece = readPiece(next);
          piece.catch(() => {}); // Handled when it is awaited below.
          pieces.push(piece);
        }
        const data = await pieces.shift();
        await flow.waitForRoom();
        if (signal.aborted || !data) return;
        flow.send({ type: "sftp-read-range-data", id, data }, data.length, [data.buffer]);
      }
      post({ type: "sftp-read-range-end", id });
    } catch (error) {
      post({ type: "exec-error", id, ...failureOf(error) });
    } finally {
      running.delete(id);
      file.close();
    }
  }

  return {
    "sftp-read-range": (message) => lanes.transfer(() => read(message)),
    "sftp-read-range-cancel": ({ id }) => running.get(id)?.abort(),
  };
}
