import type { SFTPWrapper } from "ssh2";
import type { Channels } from "./channels.ts";

/** The window of one channel limits how much a far server sends at a time; with six of them a line is full. */
const MAX_LANES = 6;
const BLOCKS_PER_LANE = 16;
/** With so many quick requests waiting on one lane, another is worth its opening. */
const REQUESTS_PER_LANE = 8;
const IDLE_MS = 60_000;
/** How long a server that has refused a channel is left alone. */
const REFUSAL_MS = 10_000;
/** From here on a line counts as slow: its blocks take so long that nothing else should wait behind them. */
const SLOW_BLOCK_MS = 500;

/** One SFTP channel, served by a process of its own on the server. */
export class Lane {
  readonly sftp: SFTPWrapper;
  /** The largest pieces that the server takes in one request. */
  readonly readLength: number;
  readonly writeLength: number;
  blocks = 0;
  requests = 0;
  isRetired = false;

  constructor(sftp: SFTPWrapper) {
    this.sftp = sftp;
    // The library learns these limits but does not tell them. It cuts a larger request in two that wait for each other.
    const limits = sftp as unknown as { _maxReadLen: number; _maxWriteLen: number };
    this.readLength = limits._maxReadLen;
    this.writeLength = limits._maxWriteLen;
  }
}

interface Waiting {
  resolve(lane: Lane): void;
  reject(error: unknown): void;
}

/**
 * Spreads what a session does with files over a few SFTP channels.
 *
 * Quick requests always go to the lane with the least data on it. Blocks of files wait for one of the places, so that
 * any number of transfers together hold a fixed amount of memory. On a slow line the first lane is kept free of them:
 * a listing would otherwise wait until megabytes have gone by.
 */
export class SftpLanes {
  readonly #channels: Channels;
  #lanes: Lane[] = [];
  #opening = 0;
  #refusedAt = Number.NEGATIVE_INFINITY;
  #blockMs = 0;
  #idleTimer: NodeJS.Timeout | undefined;
  readonly #requests: Waiting[] = [];
  readonly #blocks: Waiting[] = [];

  constructor(channels: Channels) {
    this.#channels = channels;
    channels.spareOne = () => this.#spareOne();
  }

  /** For a request whose answer is short. */
  async request<Result>(task: (sftp: SFTPWrapper) => Promise<Result>): Promise<Result> {
    const lane = await this.#next(this.#requests);
    try {
      return await task(lane.sftp);
    } finally {
      lane.requests -= 1;
      this.#release(lane);
    }
  }

  /** For a piece of a file's content. */
  async block<Result>(task: (lane: Lane) => Promise<Result>): Promise<Result> {
    const lane = await this.#next(this.#blocks);
    const startedAt = performance.now();
    try {
      return await task(lane);
    } finally {
      lane.blocks -= 1;
      this.#blockMs += (performance.now() - startedAt - this.#blockMs) / 16;
      this.#release(lane);
    }
  }

  #next(queue: Waiting[]): Promise<Lane> {
    return new Promise((resolve, reject) => {
      queue.push({ resolve, reject });
      this.#serve();
    });
  }

  #serve(): void {
    while (this.#requests.length > 0) {
      const lane = least(this.#lanes, ({ blocks, requests }) => blocks * REQUESTS_PER_LANE + requests);
      if (!lane) break;
      if (lane.requests >= REQUESTS_PER_LANE) this.#openAnother();
      lane.requests += 1;
      this.#requests.shift()?.resolve(lane);
    }
    while (this.#blocks.length > 0) {
      const isSlow = this.#blockMs > SLOW_BLOCK_MS && this.#lanes.length > 1;
      const lane = least(isSlow ? this.#lanes.slice(1) : this.#lanes, ({ blocks }) => blocks);
      if (!lane || lane.blocks > 0) this.#openAnother();
      if (!lane || lane.blocks >= BLOCKS_PER_LANE) break;
      lane.blocks += 1;
      this.#blocks.shift()?.resolve(lane);
    }
    if (this.#lanes.length === 0 && this.#opening === 0 && this.#requests.length > 0) this.#openAnother();
  }

  async #openAnother(): Promise<void> {
    const isFirst = this.#lanes.length + this.#opening === 0;
    if (this.#lanes.length + this.#opening >= MAX_LANES) return;
    if (!isFirst && performance.now() - this.#refusedAt < REFUSAL_MS) return;
    this.#opening += 1;
    try {
      const sftp = await (isFirst ? this.#channels.sftp() : this.#channels.trySftp());
      const lane = new Lane(sftp);
      this.#lanes.push(lane);
      sftp.on("error", () => sftp.end()); // Every request on it fails by itself.
      sftp.once("close", () => {
        this.#lanes = this.#lanes.filter((other) => other !== lane);
      });
    } catch (error) {
      this.#refusedAt = performance.now();
      if (this.#lanes.length === 0 && this.#opening === 1) {
        for (const { reject } of [...this.#requests.splice(0), ...this.#blocks.splice(0)]) reject(error);
      }
    } finally {
      this.#opening -= 1;
      this.#serve();
    }
  }

  #release(lane: Lane): void {
    if (lane.isRetired && lane.blocks + lane.requests === 0) lane.sftp.end();
    this.#serve();
    this.#idleTimer ??= setTimeout(() => this.#closeIdle(), IDLE_MS).unref();
  }

  /** The server need not keep a process for each lane while nothing happens. The first one stays, for the next click. */
  #closeIdle(): void {
    this.#idleTimer = undefined;
    const idle = this.#lanes.slice(1).filter(({ blocks, requests }) => blocks + requests === 0);
    for (const lane of idle) this.#retire(lane);
    if (this.#lanes.length > 1) this.#idleTimer = setTimeout(() => this.#closeIdle(), IDLE_MS).unref();
  }

  #spareOne(): boolean {
    const lane = least(this.#lanes.slice(1), ({ blocks, requests }) => blocks + requests);
    if (!lane) return false;
    this.#refusedAt = performance.now();
    this.#retire(lane);
    return true;
  }

  #retire(lane: Lane): void {
    lane.isRetired = true;
    this.#lanes = this.#lanes.filter((other) => other !== lane);
    if (lane.blocks + lane.requests === 0) lane.sftp.end();
  }
}

function least(lanes: readonly Lane[], load: (lane: Lane) => number): Lane | undefined {
  let best: Lane | undefined;
  for (const lane of lanes) if (!best || load(lane) < load(best)) best = lane;
  return best;
}
