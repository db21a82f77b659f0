import type { CompletedSegment, ResumePlan } from "../../protocol.ts";

const SEGMENT_LENGTH = 16 * 1024 * 1024;
const MAX_SEGMENTS = 64;
/** Every server accepts this many bytes in one request, even if it does not tell its limits. */
const SMALLEST_BLOCK_LENGTH = 32_000;

export interface Block {
  segment: Segment;
  start: number;
  length: number;
}

interface Segment extends CompletedSegment {
  /** The offset of the first byte that has not been handed out yet. */
  next: number;
  /** Bytes that have not arrived yet. */
  missing: number;
}

/**
 * A file that is divided into segments, so that an interrupted transfer can be resumed.
 *
 * The division depends only on the file's size and the number of segments. A later attempt that is given that number
 * therefore gets the same segments. Blocks are handed out in the order of the file.
 */
export class Segments {
  readonly count: number;
  /** Bytes that were there before this attempt. */
  readonly present: number;
  /**
   * False for a file that is moved in one block. It has nothing to resume, and a directory may contain thousands of
   * them.
   */
  readonly isResumable: boolean;
  readonly #size: number;
  readonly #pending: Segment[] = [];
  /** The starts of the blocks in flight, lowest first. */
  readonly #inFlight = new Set<number>();

  constructor(size: number, { segmentCount, completedSegments = [], startOffset = 0 }: ResumePlan) {
    this.#size = size;
    const wanted = segmentCount || Math.min(MAX_SEGMENTS, Math.ceil(size / SEGMENT_LENGTH));
    const length = Math.max(1, Math.ceil(size / Math.max(1, wanted)));
    // The length is rounded up, so a small file may be complete before its last segments. They are left out.
    this.count = Math.max(1, Math.ceil(size / length));
    // If the earlier division is known, only its completed segments count. Otherwise, the caller vouches that
    // everything before `startOffset` is there, as blocks may arrive out of order.
    const offset = segmentCount ? 0 : startOffset;

    for (let start = 0; start < size; start += length) {
      const segment = { start, size: Math.min(length, size - start) };
      const doneUntil = completedSegments.filter((done) => done.start <= start).map((done) => done.start + done.size);
      const next = Math.min(Math.max(start, offset, ...doneUntil), start + segment.size);
      const missing = start + segment.size - next;
      if (missing > 0) this.#pending.push({ ...segment, next, missing });
    }
    this.isResumable = size > SMALLEST_BLOCK_LENGTH;
    this.present = size - this.#pending.reduce((sum, { missing }) => sum + missing, 0);
  }

  get hasNext(): boolean {
    return this.#pending.length > 0;
  }

  /** How many bytes have not been handed out yet. */
  get remaining(): number {
    return this.#pending.reduce((sum, { start, size, next }) => sum + start + size - next, 0);
  }

  /** How many bytes from the start of the file have arrived without a gap. */
  get contiguous(): number {
    const [lowestInFlight] = this.#inFlight;
    return lowestInFlight ?? this.#pending[0]?.next ?? this.#size;
  }

  /** Returns the next block to move, which has at most `longest` bytes. */
  next(longest: number): Block | undefined {
    const [segment] = this.#pending;
    if (!segment) return undefined;
    const start = segment.next;
    const length = Math.min(longest, segment.start + segment.size - start);
    segment.next += length;
    this.#inFlight.add(start);
    if (segment.next === segment.start + segment.size) this.#pending.shift();
    return { segment, start, length };
  }

  /** Notes that a block has arrived; returns its segment when that was the last one missing. */
  arrived({ segment, start, length }: Block): CompletedSegment | undefined {
    this.#inFlight.delete(start);
    segment.missing -= length;
    return segment.missing === 0 ? segment : undefined;
  }
}
