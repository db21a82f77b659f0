import type { Lane, SftpLanes } from "../sftp-lanes.ts";
import type { RateBucket } from "./rate-bucket.ts";
import type { Block, Segments } from "./segments.ts";

/** So many blocks of one file are wanted at a time; how many really move is for the lanes to say. */
const MAX_RUNNERS = 96;
const USUAL_BLOCK_LENGTH = 256 * 1024;

export interface TransferTools {
  lanes: SftpLanes;
  rate: RateBucket;
  signal: AbortSignal;
}

/**
 * Moves every missing block, many at a time and over all lanes.
 *
 * The first failure ends it, as does the signal. It does not wait for answers that are still on their way then; they
 * keep their places on the lanes until they come.
 */
export async function moveBlocks(
  segments: Segments,
  { lanes, rate, signal }: TransferTools,
  direction: "read" | "write",
  move: (block: Block, lane: Lane, signal: AbortSignal) => Promise<void>,
): Promise<void> {
  const failure = new AbortController();
  const stopped = AbortSignal.any([signal, failure.signal]);
  const aborted = new Promise<never>((_, reject) => {
    stopped.addEventListener("abort", () => reject(stopped.reason), { once: true });
    if (stopped.aborted) reject(stopped.reason);
  });

  const run = async () => {
    while (segments.hasNext && !stopped.aborted) {
      await lanes.block(async (lane) => {
        if (stopped.aborted) return;
        const block = segments.next(rate.pieceLength(direction === "read" ? lane.readLength : lane.writeLength));
        if (!block) return;
        await rate.take(block.length, stopped);
        await move(block, lane, stopped);
      });
    }
  };
  const runnerCount = Math.min(MAX_RUNNERS, Math.ceil(segments.remaining / USUAL_BLOCK_LENGTH));
  const runners = Array.from({ length: runnerCount }, () => run().catch((error) => failure.abort(error)));
  await Promise.race([Promise.all(runners), aborted]);
  stopped.throwIfAborted();
}
