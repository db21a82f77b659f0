import type { Direction } from "../line-window.ts";
import type { Lane, SftpLanes } from "../sftp-lanes.ts";
import type { LocalFile } from "./local-file.ts";
import type { RateBucket } from "./rate-bucket.ts";
import type { Block, Segments } from "./segments.ts";
import type { SmallFiles } from "./small-files.ts";

export interface TransferContext {
  lanes: SftpLanes;
  rate: RateBucket;
  smallFiles: SmallFiles;
  /** Renames a file on the server. Fails as "target-changed" if the name is taken. */
  place(stagingPath: string, destinationPath: string): Promise<unknown>;
  /** Resolves when the send buffer of the connection is nearly empty. Await it before sending much data. */
  waitForDrain(): Promise<void>;
  /** Aborted when the transfer is cancelled, and at its first failure. */
  stop: AbortController;
}

/**
 * Moves all missing blocks, many at a time and over all lanes.
 *
 * Only one block at a time waits for a lane and for the rate limit, so that transfers take turns. `move` may return a
 * function for what is left to do after the block has left its lane: other transfers must not wait for this one's disk.
 *
 * When the transfer is stopped, this does not wait for blocks that are in flight. They occupy their lanes until they
 * are answered.
 */
export async function moveBlocks(
  segments: Segments,
  { lanes, rate, stop }: TransferContext,
  direction: Direction,
  local: LocalFile | undefined,
  move: (block: Block, lane: Lane) => Promise<(() => Promise<void>) | undefined>,
): Promise<void> {
  const { signal } = stop;
  const inFlight = new Set<Promise<void>>();
  /** Resolves when the block is about to be moved, or there was none left. */
  const startBlock = () =>
    new Promise<void>((started) => {
      const moving = lanes
        .block(direction, segments.remaining, async (lane, length) => {
          if (signal.aborted) return undefined;
          const longest = direction === "down" ? lane.readLength : lane.writeLength;
          const block = segments.next(rate.pieceLength(Math.min(length, longest)));
          if (!block) return undefined;
          await rate.take(block.length, signal);
          started();
          return move(block, lane);
        })
        .then((finish) => finish?.())
        .catch((error) => stop.abort(error))
        .finally(() => {
          inFlight.delete(moving);
          started();
        });
      inFlight.add(moving);
    });
  const moveAll = async () => {
    while (segments.hasNext && !signal.aborted) {
      await local?.hasCaughtUp();
      await startBlock();
    }
    await Promise.all(inFlight);
  };
  const stopped = new Promise((resolve) => signal.addEventListener("abort", resolve, { once: true }));
  await Promise.race([moveAll(), stopped]);
  signal.throwIfAborted();
}
