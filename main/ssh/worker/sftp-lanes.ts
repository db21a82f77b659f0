import type { SFTPWrapper } from "ssh2";
import { coreFailure } from "../../../bridge/error-kinds.ts";
import type { Channels } from "./channels.ts";
import type { Direction, Line } from "./line-window.ts";
import { isSftpOpen, sftpLimits } from "./ssh2-internals.ts";

/** The window of one channel limits how much a far server sends at a time; with six of them a line is full. */
const MAX_LANES = 6;
const BLOCKS_PER_LANE = 16;
const MAX_BLOCK_LENGTH = 256 * 1024;
/** With so many quick requests waiting on one lane, another is worth its opening. */
const REQUESTS_PER_LANE = 8;
const IDLE_TIMEOUT_MS = 60_000;
/** How long a server that has refused a channel is left alone. */
const REFUSAL_BACKOFF_MS = 10_000;
/** After so long without an answer a lane counts as stalled, or later where answers have taken long before. */
const STALL_TIMEOUT_MS = 1000;

/** One SFTP channel, served by a process of its own on the server. */
export class Lane {
  readonly sftp: SFTPWrapper;
  /** The largest pieces that the server takes in one request. */
  readonly readLength: number;
  readonly writeLength: number;
  blocks = 0;
  blockBytes = 0;
  requests = 0;
  /** When the latest answer came, or the first of the open requests was sent. */
  lastActivityAt = 0;
  isRetired = false;
  readonly #waiting = new Set<(error: Error) => void>();

  constructor(sftp: SFTPWrapper) {
    this.sftp = sftp;
    const limits = sftpLimits(sftp);
    this.readLength = limits.readLength;
    this.writeLength = limits.writeLength;
  }

  /** A wrong reply answers nobody, so whoever waits for one has to be told when the channel ends for it. */
  untilFailure<Result>(task: Promise<Result>): Promise<Result> {
    const { promise, resolve, reject } = Promise.withResolvers<Result>();
    this.#waiting.add(reject);
    task.then(resolve, reject).finally(() => this.#waiting.delete(reject));
    return promise;
  }

  fail(error: Error): void {
    for (const reject of this.#waiting) reject(error);
  }
}

interface Waiting<Place> {
  resolve(place: Place): void;
  reject(error: unknown): void;
}

interface BlockPlace {
  lane: Lane;
  length: number;
  /** Ends its time on the line. */
  noteAnswer(): void;
}

interface WaitingBlock extends Waiting<BlockPlace> {
  remaining: number;
}

/**
 * Spreads what a session does with files over a few SFTP channels.
 *
 * Quick requests always go to the lane with the least data on it. Blocks of files wait until the line has room for them, so
 * that any number of transfers together hold a limited amount of memory, and nothing else waits long behind them.
 */
export class SftpLanes {
  readonly #channels: Channels;
  readonly #line: Line;
  #lanes: Lane[] = [];
  #opening = 0;
  #refusedAt = Number.NEGATIVE_INFINITY;
  #blockMs = 0;
  /** What the slower ones of the latest requests took. */
  #requestMs = 0;
  #idleTimer: NodeJS.Timeout | undefined;
  readonly #requests: Waiting<Lane>[] = [];
  readonly #blocks: Record<Direction, WaitingBlock[]> = { up: [], down: [] };

  constructor(channels: Channels, line: Line) {
    this.#channels = channels;
    this.#line = line;
    line.onRoom = () => this.#serve();
    channels.canRelease("transfer speed", () => this.#releaseSpare());
    channels.canRelease("files", () => this.#releaseIdle());
  }

  /** For a request whose answer is short. One of many steps notes each answer: its lane has not stalled. */
  async request<Result>(task: (sftp: SFTPWrapper, noteAnswer: () => void) => Promise<Result>): Promise<Result> {
    const lane = await new Promise<Lane>((resolve, reject) => {
      this.#requests.push({ resolve, reject });
      this.#serve();
    });
    const startedAt = performance.now();
    try {
      const noteAnswer = () => {
        lane.lastActivityAt = performance.now();
      };
      return await lane.untilFailure(task(lane.sftp, noteAnswer));
    } finally {
      this.#requestMs = Math.max(performance.now() - startedAt, this.#requestMs * 0.9);
      lane.requests -= 1;
      this.#release(lane);
    }
  }

  /** For the next piece of a file's content, of which so much remains. The task gets its length. */
  async block<Result>(
    direction: Direction,
    remaining: number,
    task: (lane: Lane, length: number) => Promise<Result>,
  ): Promise<Result> {
    const { lane, length, noteAnswer } = await new Promise<BlockPlace>((resolve, reject) => {
      this.#blocks[direction].push({ remaining, resolve, reject });
      this.#serve();
    });
    const startedAt = performance.now();
    try {
      return await lane.untilFailure(task(lane, length));
    } finally {
      noteAnswer();
      lane.blocks -= 1;
      lane.blockBytes -= length;
      this.#blockMs += (performance.now() - startedAt - this.#blockMs) / 16;
      this.#release(lane);
    }
  }

  #serve(): void {
    const { up, down } = this.#blocks;
    if (this.#requests.length + up.length + down.length === 0) return;
    const lanes = this.#responsiveLanes();
    while (this.#requests.length > 0) {
      const lane = least(lanes, ({ blocks, requests }) => blocks * REQUESTS_PER_LANE + requests);
      if (!lane) break;
      if (lane.requests >= REQUESTS_PER_LANE) void this.#openAnother();
      if (lane.requests === 0) lane.lastActivityAt = performance.now();
      lane.requests += 1;
      this.#requests.shift()?.resolve(lane);
    }
    this.#serveBlocks("up", lanes);
    this.#serveBlocks("down", lanes);
  }

  #serveBlocks(direction: Direction, lanes: Lane[]): void {
    const window = this.#line[direction];
    const waiting = this.#blocks[direction];
    for (let [next] = waiting; next; [next] = waiting) {
      const lane = least(lanes, ({ blockBytes }) => blockBytes);
      if (!lane || lane.blocks > 0) void this.#openAnother();
      const length = Math.min(window.pieceLength, MAX_BLOCK_LENGTH, next.remaining);
      if (!lane || lane.blocks >= BLOCKS_PER_LANE || !window.hasRoom(length)) break;
      lane.blocks += 1;
      lane.blockBytes += length;
      waiting.shift();
      next.resolve({ lane, length, noteAnswer: window.begin(length) });
    }
  }

  /**
   * A server works through a lane in order, so one file that never answers, such as a pipe that nobody writes to or a
   * lost network drive, holds up all that is asked after it. None while a better lane is being opened.
   */
  #responsiveLanes(): Lane[] {
    const silentSince = performance.now() - Math.max(STALL_TIMEOUT_MS, 2 * this.#requestMs, 4 * this.#blockMs);
    const answering = this.#lanes.filter(
      ({ requests, lastActivityAt }) => requests === 0 || lastActivityAt > silentSince,
    );
    if (answering.length === 0) void this.#openAnother();
    return answering.length + this.#opening > 0 ? answering : this.#lanes;
  }

  async #openAnother(): Promise<void> {
    const isFirst = this.#lanes.length + this.#opening === 0;
    if (this.#lanes.length + this.#opening >= MAX_LANES) return;
    if (!isFirst && performance.now() - this.#refusedAt < REFUSAL_BACKOFF_MS) return;
    this.#opening += 1;
    try {
      const sftp = await (isFirst ? this.#channels.sftp() : this.#channels.trySftp());
      if (!isSftpOpen(sftp)) throw coreFailure("服务器的文件服务应答有误: {}", { values: ["-"] });
      const lane = new Lane(sftp);
      this.#lanes.push(lane);
      sftp.on("error", (error: Error) => {
        this.#drop(lane);
        lane.fail(coreFailure("服务器的文件服务应答有误: {}", { values: [error], cause: error }));
        sftp.end();
      });
      sftp.once("close", () => this.#drop(lane));
    } catch (error) {
      this.#refusedAt = performance.now();
      if (this.#lanes.length === 0 && this.#opening === 1) {
        const { up, down } = this.#blocks;
        for (const { reject } of [...this.#requests.splice(0), ...up.splice(0), ...down.splice(0)]) reject(error);
      }
    } finally {
      this.#opening -= 1;
      this.#serve();
    }
  }

  #release(lane: Lane): void {
    lane.lastActivityAt = performance.now();
    if (lane.isRetired && lane.blocks + lane.requests === 0) lane.sftp.end();
    this.#serve();
    this.#idleTimer ??= setTimeout(() => this.#closeIdle(), IDLE_TIMEOUT_MS).unref();
  }

  /** The server need not keep a process for each lane while nothing happens. The first one stays, for the next click. */
  #closeIdle(): void {
    this.#idleTimer = undefined;
    const idle = this.#lanes.slice(1).filter(({ blocks, requests }) => blocks + requests === 0);
    for (const lane of idle) this.#retire(lane);
    if (this.#lanes.length > 1) this.#idleTimer = setTimeout(() => this.#closeIdle(), IDLE_TIMEOUT_MS).unref();
  }

  /** The last lane is opened again for the next request. */
  #releaseIdle(): boolean {
    const idle = this.#lanes.find(({ blocks, requests }) => blocks + requests === 0);
    if (idle) this.#retire(idle);
    return idle !== undefined;
  }

  #releaseSpare(): boolean {
    const lane = least(this.#lanes.slice(1), ({ blocks, requests }) => blocks + requests);
    if (!lane) return false;
    this.#refusedAt = performance.now();
    this.#retire(lane);
    return true;
  }

  #drop(lane: Lane): void {
    this.#lanes = this.#lanes.filter((other) => other !== lane);
  }

  #retire(lane: Lane): void {
    lane.isRetired = true;
    this.#drop(lane);
    if (lane.blocks + lane.requests === 0) lane.sftp.end();
  }
}

function least(lanes: readonly Lane[], load: (lane: Lane) => number): Lane | undefined {
  let best: Lane | undefined;
  for (const lane of lanes) if (!best || load(lane) < load(best)) best = lane;
  return best;
}
