import { call } from "./call.ts";
import { failureOf } from "./error-text.ts";
import { type Handlers, type MessageOf, post } from "./messages.ts";
import { RemoteFile } from "./remote-file.ts";
import type { SftpLanes } from "./sftp-lanes.ts";

/** Small enough that a player gets its first picture soon. */
const PIECE_LENGTH = 64 * 1024;
const PIECES_IN_FLIGHT = 32;
/** So many pieces may be in flight to the core, which may be busy with something else. */
const MAX_UNACKNOWLEDGED_PIECES = 16;

type RangeMessage = `sftp-read-range${"" | "-pause" | "-resume" | "-ack" | "-cancel"}`;

interface Range {
  isPaused: boolean;
  unacknowledgedPieces: number;
  stop: AbortController;
  wake: () => void;
}

/** Parts of files for a reader that takes them in order and at its own pace. */
export function readRanges(lanes: SftpLanes): Handlers<RangeMessage> {
  const ranges = new Map<number, Range>();

  async function read({ id, path, start, end }: MessageOf<"sftp-read-range">): Promise<void> {
    const range: Range = { isPaused: false, unacknowledgedPieces: 0, stop: new AbortController(), wake: () => {} };
    ranges.set(id, range);
    const { signal } = range.stop;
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
        while ((range.isPaused || range.unacknowledgedPieces >= MAX_UNACKNOWLEDGED_PIECES) && !signal.aborted) {
          await new Promise<void>((resolve) => {
            range.wake = resolve;
          });
        }
        if (signal.aborted || !data) return;
        range.unacknowledgedPieces += 1;
        post({ type: "sftp-read-range-data", id, data }, [data.buffer]);
      }
      post({ type: "sftp-read-range-end", id });
    } catch (error) {
      post({ type: "exec-error", id, ...failureOf(error) });
    } finally {
      ranges.delete(id);
      file.close();
    }
  }

  const change = (id: number, edit: (range: Range) => void) => {
    const range = ranges.get(id);
    if (!range) return;
    edit(range);
    range.wake();
  };
  const setPaused = (isPaused: boolean) => (range: Range) => {
    range.isPaused = isPaused;
  };
  return {
    "sftp-read-range": read,
    "sftp-read-range-pause": ({ id }) => change(id, setPaused(true)),
    "sftp-read-range-resume": ({ id }) => change(id, setPaused(false)),
    "sftp-read-range-ack": ({ id }) =>
      change(id, (range) => {
        range.unacknowledgedPieces -= 1;
      }),
    "sftp-read-range-cancel": ({ id }) => change(id, ({ stop }) => stop.abort()),
  };
}
