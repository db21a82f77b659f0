import type { Client } from "ssh2";
import { limitChannelWindows, renewalOf, sendKeepalive } from "./ssh2-internals.ts";

/** How much later a typed key may be echoed because of transfers on the same connection. */
const TARGET_DELAY_MS = 80;
const FIRST_SIZE = 32 * 1024;
const MIN_SIZE = 8 * 1024;
const MAX_SIZE = 24 * 1024 * 1024;
/** What a server gets at once after a pause. It is long busy with more, and keys wait, though it can take more in a flow. */
const MAX_BURST = 6 * 1024 * 1024;
/** Of a stream, as much may wait in memory for its reader. */
const MAX_STREAM_SIZE = 4 * 1024 * 1024;
/** The largest growth of a window in one round trip, as a share of its size; does not apply during the start. */
const MAX_GROWTH = 0.25;
const MIN_PIECE_LENGTH = 4096;
/** Each piece holds up for its own length what is sent after it. */
const PIECES_IN_FLIGHT = 8;
const PROBE_INTERVAL_MS = 20;
/** A stream that pauses is asked after so long whether its latest bytes have arrived. */
const ARRIVAL_DELAY_MS = 5;
/** The windows are adjusted after so many round trips. */
const SAMPLES = 3;
/** The shortest round trip of the last one or two of these counts as that of the idle line. */
const IDLE_DELAY_PERIOD_MS = 30_000;
/** A transfer that runs for long lets its queue run empty now and then, so that this is measured anew. */
const DRAIN_INTERVAL_MS = 20_000;
/** After this time without an answer, a request waits for the server's disk, not for the line. */
const STUCK_AFTER_MS = 1000;
/** What comes less often is no stream that could hold anything up. */
const STREAM_PAUSE_MS = 500;

export type Direction = "up" | "down";

/** Something bulky that was sent or asked for. */
interface Flight {
  length: number;
  startedAt: number;
}

/** A small request that measures the delay. */
interface Probe {
  sentAt: number;
  /** What had come in streams until the probe before: a moment in which we were busy must not stop the server. */
  streamed: number;
}

/** How many bytes may be on their way in one direction. */
export class LineWindow {
  size = FIRST_SIZE;
  #inFlight = 0;
  /** It was all in use since it was last adjusted: only then does the delay tell whether it may grow. */
  #wasFull = false;
  /** A busy moment alone must not end the start: that takes two adjustments in a row. */
  #wasCongested = false;
  /** Until the line is congested it doubles with each round trip. */
  #isStarting = true;
  /** The length of all that has come in streams. */
  streamed = 0;
  #streamedAt = Number.NEGATIVE_INFINITY;
  #grownAt = 0;
  readonly #flights = new Set<Flight>();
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
    return this.#flights.size === 0 && performance.now() - this.#streamedAt > STREAM_PAUSE_MS;
  }

  /** A good length for the next piece of something long. */
  get pieceLength(): number {
    const length = this.size / PIECES_IN_FLIGHT;
    return Math.max(MIN_PIECE_LENGTH, length - (length % MIN_PIECE_LENGTH));
  }

  /** Whether something may go at once. Whoever waits already goes first. */
  hasRoom(length: number): boolean {
    return this.#waiting.length === 0 && this.#fits(length);
  }

  /** Counts something as on its way; returns the function that notes its answer. */
  begin(length: number): () => void {
    if (this.#flights.size === 0) this.size = Math.min(this.size, this.#maxBurst);
    const flight = { length, startedAt: performance.now() };
    this.#flights.add(flight);
    this.#inFlight += length;
    this.#line.watch();
    return () => {
      if (this.#land(flight) && this.#wasFull) this.#growQuickly(length);
      this.#serve();
    };
  }

  /** The sender of a stream goes on by itself until it has used up the window. Gives by how much that is renewed. */
  renew(unused: number, largest: number): number {
    const renewal = renewalOf(unused, Math.min(this.size * this.#line.share, largest));
    if (renewal === 0) return 0;
    this.streamed += renewal;
    const isStream = !this.isIdle;
    this.#streamedAt = performance.now();
    if (isStream) this.#line.watch();
    return renewal;
  }

  /** So much of the streams has come within a round trip that began at `startedAt`. */
  noteStreamed(length: number, startedAt: number): void {
    if (length < this.size / 2) return;
    this.#wasFull = true;
    if (startedAt < this.#grownAt) return;
    this.#grownAt = performance.now();
    this.#growQuickly(Math.min(length, this.size));
  }

  #growQuickly(length: number): void {
    if (this.#isStarting && this.#line.delayMs < TARGET_DELAY_MS / 2) this.#resize(this.size + length);
  }

  /** Waits for room, then does the same. */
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
   * Called about once in a round trip, with the shortest and the longest delay of late. A queue delays everything, a busy
   * machine only some of it: the window becomes smaller when even the shortest delay is too long, and larger only when
   * not even the longest is.
   */
  adjust(shortestMs: number, longestMs: number, idleMs: number): void {
    if (!this.#wasFull) return;
    this.#wasFull = false;
    this.#fits(this.pieceLength); // It may be full at this moment too.
    const isCongested = shortestMs > TARGET_DELAY_MS;
    // The line has more to give than it seemed, as when a busy moment has ended the start too soon.
    if (longestMs < TARGET_DELAY_MS / 4) this.#isStarting = true;
    const isConfirmed = isCongested && this.#wasCongested;
    this.#wasCongested = isCongested;
    if (this.#isStarting && !isCongested) return;
    const delayMs = isCongested ? shortestMs : Math.min(longestMs, TARGET_DELAY_MS);
    const change = (idleMs + TARGET_DELAY_MS) / (idleMs + delayMs) - 1;
    // What was sent since the start of a queue was noticed has to go at once; later small steps are steadier.
    this.#resize(this.size * (1 + (this.#isStarting ? change : Math.min(change / 2, MAX_GROWTH))));
    if (isConfirmed) this.#isStarting = false;
  }

  /** The server has answered all that was sent until then, but for what holds it up. */
  forgetStuck(answeredUntil: number): void {
    for (const flight of this.#flights) {
      if (flight.startedAt > answeredUntil - STUCK_AFTER_MS) return;
      this.#land(flight);
      this.#serve();
      this.#line.onRoom();
    }
  }

  #land(flight: Flight): boolean {
    if (!this.#flights.delete(flight)) return false;
    this.#inFlight -= flight.length;
    return true;
  }

  #resize(size: number): void {
    this.size = Math.max(MIN_SIZE, Math.min(this.#maxSize, size));
  }
}

/**
 * Keeps the line to the server full and its queue short.
 *
 * Everything of a session shares one connection, so a typed key waits behind all that was sent or asked for before it:
 * in our socket, in a router, at the server. While something bulky moves, small probes measure this delay, and each
 * direction has so much in flight that it stays near a target.
 */
export class Line {
  /** For files, each piece of which is answered. */
  readonly up = new LineWindow(this, MAX_SIZE, MAX_BURST);
  readonly down = new LineWindow(this);
  /** For forwarded connections and the output of programs. */
  readonly streamsUp = new LineWindow(this, MAX_STREAM_SIZE);
  readonly #streamsDown = new LineWindow(this, MAX_STREAM_SIZE);
  readonly #windows = [this.up, this.down, this.streamsUp, this.#streamsDown];
  /** There is room again though nothing was answered. */
  onRoom: () => void = () => {};
  readonly #client: Client;
  /** Those that are not answered yet. */
  readonly #probes: Probe[] = [];
  #streamedUntilProbe = 0;
  /** What the next answer shows to have arrived. */
  readonly #arriving: { sentAt: number; noteArrival(): void }[] = [];
  /** So much was sent in streams since the server was last asked. */
  #unaskedLength = 0;
  #arrivalTimer: NodeJS.Timeout | undefined;
  #timer: NodeJS.Timeout | undefined;
  /** The shortest round trips of this period and of the one before. */
  #idleMs = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  #periodStartedAt = 0;
  /** Those since the windows were last adjusted. */
  #roundTripsMs: number[] = [];
  #adjustedAt = 0;
  #delayMs = 0;
  #isDraining = false;
  /** When a round trip last took about as long as on an idle line, or was last tried to. */
  #idleSeenAt = 0;

  constructor(client: Client) {
    this.#client = client;
    client.once("close", () => {
      clearTimeout(this.#timer);
      clearTimeout(this.#arrivalTimer);
    });
    limitChannelWindows(client, (unused, largest) => this.#streamsDown.renew(unused, largest));
    // Later a stream may have filled the line before the first probe.
    const startedAt = performance.now();
    sendKeepalive(client, () => this.#noteRoundTrip(performance.now() - startedAt));
  }

  /** So much of each window may be used. */
  get share(): number {
    if (!this.#isDraining) return 1;
    const idleMs = this.#idleRoundTripMs;
    return idleMs / (idleMs + 2 * TARGET_DELAY_MS);
  }

  /** How much longer than on an idle line an answer takes. */
  get delayMs(): number {
    const [oldest] = this.#probes;
    const waitingMs = oldest ? performance.now() - oldest.sentAt - this.#idleRoundTripMs : 0;
    return Math.max(this.#delayMs, waitingMs);
  }

  /** Measures for as long as something is in flight. */
  watch(): void {
    if (!this.#timer) this.#probe();
  }

  /**
   * For the part of a stream that was just sent: nothing answers it, so the server is asked something after it. That is
   * done several times for each window, or all of it would seem to arrive at once, and the next be sent at once.
   */
  noteSent(length: number, noteArrival: () => void): void {
    this.#arriving.push({ sentAt: performance.now(), noteArrival });
    this.#unaskedLength += length;
    if (this.#unaskedLength >= this.streamsUp.pieceLength) this.#askForArrival();
    else this.#arrivalTimer ??= setTimeout(() => this.#askForArrival(), ARRIVAL_DELAY_MS);
  }

  #askForArrival(): void {
    clearTimeout(this.#arrivalTimer);
    this.#arrivalTimer = undefined;
    this.#unaskedLength = 0;
    const now = performance.now();
    sendKeepalive(this.#client, () => this.#noteArrivals(now));
  }

  #noteArrivals(answeredUntil: number): void {
    const isStillUnderWay = this.#arriving.findIndex(({ sentAt }) => sentAt > answeredUntil);
    const count = isStillUnderWay < 0 ? this.#arriving.length : isStillUnderWay;
    for (const { noteArrival } of this.#arriving.splice(0, count)) noteArrival();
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
    // Some servers never answer.
    if (!Number.isFinite(known) && now - (this.#probes[0]?.sentAt ?? now) > STUCK_AFTER_MS) this.#noteArrivals(now);
    // A server that answers no probes must not get one after the other.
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

  /** Tells whether the queue is being emptied. */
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
