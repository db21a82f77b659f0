import type { Client } from "ssh2";
import { limitChannelWindows, renewalOf, sendKeepalive } from "./ssh2-internals.ts";

/** How much later a typed key may be echoed because of transfers on the same connection. */
const TARGET_DELAY_MS = 80;
const FIRST_SIZE = 32 * 1024;
const MIN_SIZE = 8 * 1024;
const MAX_SIZE = 24 * 1024 * 1024;
/**
 * How much an upload may send at once after a pause. The server is busy for a while with a larger burst, and typed keys
 * have to wait, although it can take more than this in a steady flow.
 */
const MAX_BURST = 6 * 1024 * 1024;
/** The largest window for streams: up to this much of a stream may have to wait in memory for its reader. */
const MAX_STREAM_SIZE = 4 * 1024 * 1024;
/** How much a window may grow in one adjustment, as a share of its size. Does not apply during the slow start. */
const MAX_GROWTH = 0.25;
const MIN_PIECE_LENGTH = 4096;
/**
 * A window is filled with this many pieces. A typed key has to wait until a whole piece has been sent, so pieces must
 * be small.
 */
const PIECES_IN_FLIGHT = 8;
const PROBE_INTERVAL_MS = 20;
/** When a stream pauses, the server is asked after this time to confirm the latest bytes. */
const CONFIRMATION_DELAY_MS = 5;
/** The windows are adjusted after this many answered probes. */
const SAMPLES = 3;
/** The shortest round trip in the current and the previous period counts as that of the idle line. */
const IDLE_DELAY_PERIOD_MS = 30_000;
/**
 * How often a long transfer lets the queue on the line run empty, so that the idle round trip can be measured again.
 */
const DRAIN_INTERVAL_MS = 20_000;
/**
 * If a probe is answered that was sent this long after a request, the request waits for the server's disk, not for the
 * line.
 */
const STUCK_AFTER_MS = 1000;
/** Channels that receive data less often than this are not streaming anything that could delay typed keys. */
const STREAM_PAUSE_MS = 500;

export type Direction = "up" | "down";

/** A block of data that was sent or requested and has not been answered yet. */
interface PendingBlock {
  length: number;
  startedAt: number;
}

/** A keepalive request whose round trip shows the delay. */
interface Probe {
  sentAt: number;
  /**
   * How much streams had received when the previous probe was sent. Counting from there includes data that was read
   * late because this thread was busy; otherwise the window would seem unused and would not grow.
   */
  streamed: number;
}

/** Limits how many bytes may be in flight in one direction, like the congestion window of TCP. */
export class LineWindow {
  size = FIRST_SIZE;
  #inFlight = 0;
  /**
   * Whether the window was full at any time since the last adjustment. If not, short delays do not mean that it may
   * grow.
   */
  #wasFull = false;
  /**
   * Whether the last adjustment found congestion. The slow start ends only after two of them in a row, because a
   * machine that is busy for a moment looks like congestion.
   */
  #wasCongested = false;
  /** During the slow start, the window doubles with each round trip until the line is congested. */
  #isInSlowStart = true;
  /** About how many bytes all streams have received: the sum of all renewals. */
  streamed = 0;
  #streamedAt = Number.NEGATIVE_INFINITY;
  #grownAt = 0;
  readonly #pending = new Set<PendingBlock>();
  readonly #waiting: { length: number; resolve(noteAnswer: () => void): void }[] = [];
  readonly #line: Line;
  readonly #maxSize: number;
  readonly #maxBurst: number;

  constructor(line: Line, maxSize = MAX_SIZE, maxBurst = maxSize) {
    this.#line = line;
    this.#maxSize = maxSize;
    this.#maxBurst = maxBurst;
  }

  get isIdle(): boolean {
    return this.#pending.size === 0 && performance.now() - this.#streamedAt > STREAM_PAUSE_MS;
  }

  /** A good length for the next piece of a large amount of data. */
  get pieceLength(): number {
    const length = this.size / PIECES_IN_FLIGHT;
    return Math.max(MIN_PIECE_LENGTH, length - (length % MIN_PIECE_LENGTH));
  }

  /**
   * Whether `length` more bytes may be sent or requested at once. False if others are already waiting, as they go
   * first.
   */
  hasRoom(length: number): boolean {
    return this.#waiting.length === 0 && this.#fits(length);
  }

  /** Counts `length` bytes as in flight. The caller must call the returned function when they have been answered. */
  begin(length: number): () => void {
    if (this.#pending.size === 0) this.size = Math.min(this.size, this.#maxBurst);
    const block = { length, startedAt: performance.now() };
    this.#pending.add(block);
    this.#inFlight += length;
    this.#line.watch();
    return () => {
      if (this.#remove(block) && this.#wasFull) this.#growQuickly(length);
      this.#serve();
    };
  }

  /**
   * For received streams, where the server sends without being asked until it has used up the channel's receive window.
   * Returns by how many bytes that window is enlarged.
   */
  renew(unused: number, largest: number): number {
    const renewal = renewalOf(unused, Math.min(this.size * this.#line.share, largest));
    if (renewal === 0) return 0;
    this.streamed += renewal;
    const isStream = !this.isIdle;
    this.#streamedAt = performance.now();
    if (isStream) this.#line.watch();
    return renewal;
  }

  /** Notes how many bytes streams have received during a round trip that began at `startedAt`. */
  noteStreamed(length: number, startedAt: number): void {
    if (length < this.size / 2) return;
    this.#wasFull = true;
    if (startedAt < this.#grownAt) return;
    this.#grownAt = performance.now();
    this.#growQuickly(Math.min(length, this.size));
  }

  #growQuickly(length: number): void {
    if (this.#isInSlowStart && this.#line.delayMs < TARGET_DELAY_MS / 2) this.#resize(this.size + length);
  }

  /** Waits until there is room for `length` bytes, then does the same as `begin`. */
  enter(length: number): Promise<() => void> {
    return new Promise((resolve) => {
      this.#waiting.push({ length, resolve });
      this.#serve();
    });
  }

  #serve(): void {
    for (let [next] = this.#waiting; next && this.#fits(next.length); [next] = this.#waiting) {
      this.#waiting.shift();
      next.resolve(this.begin(next.length));
    }
  }

  #fits(length: number): boolean {
    if (this.#inFlight === 0 || this.#inFlight + length <= this.size * this.#line.share) return true;
    this.#wasFull = true;
    return false;
  }

  /**
   * Adapts the size to the shortest and the longest delay among the latest probes. A queue on the line delays every
   * probe, a busy machine only some of them. So the window shrinks only if even the shortest delay is too long, and
   * grows only if even the longest one is short enough.
   */
  adjust(shortestMs: number, longestMs: number, idleMs: number): void {
    if (!this.#wasFull) return;
    this.#wasFull = false;
    this.#fits(this.pieceLength); // Notes whether the window is full right now.
    const isCongested = shortestMs > TARGET_DELAY_MS;
    // Hardly any delay although the window was full: the line can carry far more. A busy moment may have ended the slow
    // start too early.
    if (longestMs < TARGET_DELAY_MS / 4) this.#isInSlowStart = true;
    const isConfirmed = isCongested && this.#wasCongested;
    this.#wasCongested = isCongested;
    if (this.#isInSlowStart && !isCongested) return;
    const delayMs = isCongested ? shortestMs : Math.min(longestMs, TARGET_DELAY_MS);
    // The delay grows with the window, so this change would bring it to the target.
    const change = (idleMs + TARGET_DELAY_MS) / (idleMs + delayMs) - 1;
    // When a slow start meets congestion, the window has already grown far too large, so it shrinks by the full amount.
    // Later, smaller steps keep it steadier.
    this.#resize(this.size * (1 + (this.#isInSlowStart ? change : Math.min(change / 2, MAX_GROWTH))));
    if (isConfirmed) this.#isInSlowStart = false;
  }

  /**
   * Stops counting requests that wait for the server's disk: they no longer occupy the line. The server has answered a
   * probe that was sent at `answeredUntil`.
   */
  forgetStuck(answeredUntil: number): void {
    for (const block of this.#pending) {
      if (block.startedAt > answeredUntil - STUCK_AFTER_MS) return;
      this.#remove(block);
      this.#serve();
      this.#line.onRoom();
    }
  }

  #remove(block: PendingBlock): boolean {
    if (!this.#pending.delete(block)) return false;
    this.#inFlight -= block.length;
    return true;
  }

  #resize(size: number): void {
    this.size = Math.max(MIN_SIZE, Math.min(this.#maxSize, size));
  }
}

/**
 * Keeps the line to the server full and its queue short.
 *
 * All channels of a session share one connection, so a typed key waits behind everything that was sent or requested
 * before it: in our socket, in a router and at the server. While much data is moving, probes measure this delay, and
 * the amount of data in flight in each direction is adapted to keep it near `TARGET_DELAY_MS`.
 */
export class Line {
  /** For files and listings, where the server answers each request. */
  readonly up = new LineWindow(this, MAX_SIZE, MAX_BURST);
  readonly down = new LineWindow(this);
  /** For forwarded connections and the output of programs, which are streams without answers. */
  readonly streamsUp = new LineWindow(this, MAX_STREAM_SIZE);
  readonly #streamsDown = new LineWindow(this, MAX_STREAM_SIZE);
  readonly #windows = [this.up, this.down, this.streamsUp, this.#streamsDown];
  /** Called when there is room again although no request was answered. */
  onRoom: () => void = () => {};
  readonly #client: Client;
  /** The probes that have not been answered yet, oldest first. */
  readonly #probes: Probe[] = [];
  #streamedUntilProbe = 0;
  /**
   * Parts of sent streams whose arrival is not confirmed yet. An answer to any request that was sent after them
   * confirms it.
   */
  readonly #unconfirmed: { sentAt: number; noteArrival(): void }[] = [];
  /** How many bytes of streams were sent since the last request for a confirmation. */
  #lengthSinceRequest = 0;
  #confirmationTimer: NodeJS.Timeout | undefined;
  #timer: NodeJS.Timeout | undefined;
  /** The shortest round trips of this period and of the one before. */
  #idleMs = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  #periodStartedAt = 0;
  /** The round trips measured since the windows were last adjusted. */
  #roundTripsMs: number[] = [];
  #adjustedAt = 0;
  #delayMs = 0;
  #isDraining = false;
  /**
   * When a round trip last took about as long as on an idle line, or when the last attempt to reach that was given up.
   */
  #idleSeenAt = 0;

  constructor(client: Client) {
    this.#client = client;
    client.once("close", () => {
      clearTimeout(this.#timer);
      clearTimeout(this.#confirmationTimer);
    });
    limitChannelWindows(client, (unused, largest) => this.#streamsDown.renew(unused, largest));
    // Measures the idle line now: later, a stream may fill it before the first probe is sent.
    const startedAt = performance.now();
    sendKeepalive(client, () => this.#noteRoundTrip(performance.now() - startedAt));
  }

  /**
   * The share of each window that may be used. While the queue is being emptied, it is less than fits on the line
   * itself.
   */
  get share(): number {
    if (!this.#isDraining) return 1;
    const idleMs = this.#idleRoundTripMs;
    return idleMs / (idleMs + 2 * TARGET_DELAY_MS);
  }

  /** How much longer an answer takes than on an idle line. */
  get delayMs(): number {
    const [oldest] = this.#probes;
    const waitingMs = oldest ? performance.now() - oldest.sentAt - this.#idleRoundTripMs : 0;
    return Math.max(this.#delayMs, waitingMs);
  }

  /** Starts to send probes, until nothing is in flight any more. */
  watch(): void {
    if (!this.#timer) this.#probe();
  }

  /**
   * Calls `noteArrival` when a part of a stream that was just sent has arrived. The server does not answer such data,
   * so a keepalive request is sent after it. That is done several times per window: otherwise, a whole window would be
   * confirmed at once, and the next one would be sent in one burst.
   */
  noteSent(length: number, noteArrival: () => void): void {
    this.#unconfirmed.push({ sentAt: performance.now(), noteArrival });
    this.#lengthSinceRequest += length;
    if (this.#lengthSinceRequest >= this.streamsUp.pieceLength) this.#requestConfirmation();
    else this.#confirmationTimer ??= setTimeout(() => this.#requestConfirmation(), CONFIRMATION_DELAY_MS);
  }

  #requestConfirmation(): void {
    clearTimeout(this.#confirmationTimer);
    this.#confirmationTimer = undefined;
    this.#lengthSinceRequest = 0;
    const now = performance.now();
    sendKeepalive(this.#client, () => this.#noteArrivals(now));
  }

  #noteArrivals(answeredUntil: number): void {
    const firstUnconfirmed = this.#unconfirmed.findIndex(({ sentAt }) => sentAt > answeredUntil);
    const count = firstUnconfirmed < 0 ? this.#unconfirmed.length : firstUnconfirmed;
    for (const { noteArrival } of this.#unconfirmed.splice(0, count)) noteArrival();
  }

  get #idleRoundTripMs(): number {
    return Math.min(...this.#idleMs);
  }

  #probe(): void {
    if (this.#windows.every(({ isIdle }) => isIdle)) {
      this.#timer = undefined;
      return;
    }
    const known = this.#idleRoundTripMs;
    const interval = Math.max(PROBE_INTERVAL_MS, Number.isFinite(known) ? known / 4 + this.delayMs / 2 : 0);
    this.#timer = setTimeout(() => this.#probe(), interval);
    const now = performance.now();
    // Some servers never answer keepalive requests. Streams to them must go on all the same.
    if (!Number.isFinite(known) && now - (this.#probes[0]?.sentAt ?? now) > STUCK_AFTER_MS) this.#noteArrivals(now);
    // A server that has not answered any probe yet gets only one at a time.
    if (this.#probes.length >= (Number.isFinite(known) ? 8 : 1)) return;
    const probe = { sentAt: now, streamed: this.#streamedUntilProbe };
    this.#streamedUntilProbe = this.#streamsDown.streamed;
    this.#probes.push(probe);
    sendKeepalive(this.#client, () => this.#answered(probe));
  }

  #answered({ sentAt, streamed }: Probe): void {
    this.#probes.shift();
    const now = performance.now();
    const roundTripMs = now - sentAt;
    if (now - this.#periodStartedAt > IDLE_DELAY_PERIOD_MS) {
      this.#idleMs = [Number.POSITIVE_INFINITY, this.#idleMs[0] ?? Number.POSITIVE_INFINITY];
      this.#periodStartedAt = now;
    }
    this.#noteRoundTrip(roundTripMs);
    this.#noteArrivals(sentAt);
    this.#streamsDown.noteStreamed(this.#streamsDown.streamed - streamed, sentAt);
    for (const window of this.#windows) window.forgetStuck(sentAt);
    if (this.#drain(now, roundTripMs)) return;
    if (sentAt < this.#adjustedAt) return; // This probe was sent before the windows got their present size.
    this.#roundTripsMs.push(roundTripMs);
    if (this.#roundTripsMs.length < SAMPLES) return;
    const idleMs = this.#idleRoundTripMs;
    this.#delayMs = Math.min(...this.#roundTripsMs) - idleMs;
    const longestMs = Math.max(...this.#roundTripsMs) - idleMs;
    for (const window of this.#windows) window.adjust(this.#delayMs, longestMs, idleMs);
    this.#roundTripsMs = [];
    this.#adjustedAt = now;
  }

  #noteRoundTrip(roundTripMs: number): void {
    this.#idleMs[0] = Math.min(this.#idleMs[0] ?? roundTripMs, roundTripMs);
  }

  /** Regularly lets the queue on the line run empty. Returns whether it is doing so now. */
  #drain(now: number, roundTripMs: number): boolean {
    const isIdle = roundTripMs < this.#idleRoundTripMs * 1.1 + 5;
    const sinceIdleMs = now - this.#idleSeenAt;
    if (isIdle || sinceIdleMs > DRAIN_INTERVAL_MS + 3 * (this.#idleRoundTripMs + TARGET_DELAY_MS)) {
      if (this.#isDraining) this.#adjustedAt = now;
      this.#isDraining = false;
      this.#idleSeenAt = now;
    } else if (sinceIdleMs > DRAIN_INTERVAL_MS) {
      this.#isDraining = true;
    }
    return this.#isDraining;
  }
}
