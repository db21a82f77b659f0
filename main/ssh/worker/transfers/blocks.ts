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
  /** On the server, in one step and over whatever has the name. */
  rename(stagingPath: string, destinationPath: string): Promise<unknown>;
  /** Completes when little waits to be sent. Whoever sends much asks first. */
  waitForDrain(): Promise<void>;
  /** Ends the transfer from outside, and at its first failure. */
  stop: AbortController;
}

/**
 * Moves every missing block, many at a time and over all lanes.
 *
 * Only one block at a time waits for a lane and for the rate limit, so that transfers take turns. `move` gives what is
 * left to do once the line is free for others: those must not wait for this transfer's disk.
 *
 * It does not wait for answers that are still in flight when it is stopped; they keep their places on the lanes
 * until they come.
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
  /** Completes when the block is on its way. */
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
