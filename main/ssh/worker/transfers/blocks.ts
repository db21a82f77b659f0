import type { Lane, SftpLanes } from "../sftp-lanes.ts";
import type { RateBucket } from "./rate-bucket.ts";
import type { Block, Segments } from "./segments.ts";

/** So many blocks of one file are wanted at a time; how many really move is for the lanes to say. */
const MAX_RUNNERS = 96;
const USUAL_BLOCK_LENGTH = 256 * 1024;

export interface TransferContext {
  lanes: SftpLanes;
  rate: RateBucket;
  /** Completes when little waits to be sent. Whoever sends much asks first. */
  waitForDrain(): Promise<void>;
  /** Ends the transfer from outside, and at its first failure. */
  stop: AbortController;
}

/**
 * Moves every missing block, many at a time and over all lanes.
 *
 * It does not wait for answers that are still in flight when it is stopped; they keep their places on the lanes
 * until they come.
 */
export async function moveBlocks(
  segments: Segments,
  { lanes, rate, stop }: TransferContext,
  direction: "read" | "write",
  move: (block: Block, lane: Lane) => Promise<void>,
): Promise<void> {
  const { signal } = stop;
  const run = async () => {
    while (segments.hasNext && !signal.aborted) {
      await lanes.block(Math.min(USUAL_BLOCK_LENGTH, segments.remaining), async (lane) => {
        if (signal.aborted) return;
        const block = segments.next(rate.pieceLength(direction === "read" ? lane.readLength : lane.writeLength));
        if (!block) return;
        await rate.take(block.length, signal);
        await move(block, lane);
      });
    }
  };
  const runnerCount = Math.min(MAX_RUNNERS, Math.ceil(segments.remaining / USUAL_BLOCK_LENGTH));
  const runners = Array.from({ length: runnerCount }, () => run().catch((error) => stop.abort(error)));
  const stopped = new Promise((resolve) => signal.addEventListener("abort", resolve, { once: true }));
  await Promise.race([Promise.all(runners), stopped]);
  signal.throwIfAborted();
}
