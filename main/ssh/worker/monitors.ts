import { setTimeout as sleep } from "node:timers/promises";
import type { ClientChannel } from "ssh2";
import type { Bytes } from "../protocol.ts";
import { forwardBytes } from "./byte-flow.ts";
import { type Channels, endCommand } from "./channels.ts";
import { failureOf } from "./error-text.ts";
import type { Flow } from "./flow.ts";
import { type Handlers, post } from "./messages.ts";
import { PrintedText } from "./printed-text.ts";

type Kind = "monitor-shell" | "monitor-process";

/** How long the commands that took a monitor's channel may be followed by others before it comes back. */
const RETURN_AFTER_MS = 3000;
/** A server with too little room for the monitor is then left to the core, which reports it. */
const MAX_RETURN_ATTEMPTS = 3;

/**
 * The core looks through all that it has of an unfinished frame for each piece, and redraws the windows after it, so a
 * server must not send many. At four a second, they still hold several times what the largest servers print.
 */
const PIECE_INTERVAL_MS = 250;
const MAX_PIECE_LENGTH = 128 * 1024;
/** A frame may come in several pieces, which need not wait for each other. */
const MIN_PAUSE_MS = 50;
const MAX_EARLY_MS = 1000;

/** Two commands that run beside the shell for as long as somebody watches the server: one of each kind. */
export function monitors(channels: Channels): Handlers<`${Kind}-${"open" | "close"}`> {
  const frames = new Monitor("monitor-shell", channels);
  const processes = new Monitor("monitor-process", channels);
  channels.canRelease("figures", () => frames.interrupt());
  channels.canRelease("processes", () => processes.interrupt());
  return {
    "monitor-shell-open": ({ id, cmd }) => frames.open(id, cmd),
    "monitor-shell-close": () => frames.close(),
    "monitor-process-open": ({ id, cmd }) => processes.open(id, cmd),
    "monitor-process-close": () => processes.close(),
  };
}

class Monitor {
  readonly #kind: Kind;
  readonly #channels: Channels;
  #channel: ClientChannel | undefined;
  #command = "";
  #lastId = 0;
  #returnTimer: NodeJS.Timeout | undefined;

  constructor(kind: Kind, channels: Channels) {
    this.#kind = kind;
    this.#channels = channels;
  }

  async open(id: number, command: string): Promise<void> {
    this.close();
    this.#lastId = id;
    this.#command = command;
    try {
      if (!(await this.#start(id))) throw new Error("The monitor was closed while it was opening");
    } catch (error) {
      post({ type: `${this.#kind}-error`, id, ...failureOf(error) });
    }
  }

  close(): void {
    this.#lastId = 0;
    this.#endInterruption();
    if (this.#channel) endCommand(this.#channel);
  }

  /** Gives the channel to something that the user waits for. The monitor comes back by itself. */
  interrupt(): boolean {
    const channel = this.#channel;
    if (!channel) return false;
    this.#channel = undefined; // So that its end is not reported.
    endCommand(channel);
    post({ type: `${this.#kind}-interrupted`, isInterrupted: true });
    this.#returnLater(this.#lastId, MAX_RETURN_ATTEMPTS);
    return true;
  }

  #returnLater(id: number, attemptsLeft: number): void {
    this.#returnTimer = setTimeout(async () => {
      if (this.#channels.isRunningCommands) return this.#returnLater(id, attemptsLeft);
      try {
        if (await this.#start(id)) this.#endInterruption();
      } catch {
        if (this.#lastId !== id) return;
        if (attemptsLeft > 1) this.#returnLater(id, attemptsLeft - 1);
        else this.#endInterruption();
      }
    }, RETURN_AFTER_MS);
  }

  #endInterruption(): void {
    if (!this.#returnTimer) return;
    clearTimeout(this.#returnTimer);
    this.#returnTimer = undefined;
    post({ type: `${this.#kind}-interrupted`, isInterrupted: false });
  }

  /** False when it was closed meanwhile. */
  async #start(id: number): Promise<boolean> {
    const channel = await this.#channels.exec(this.#command, { isLongRunning: true });
    if (this.#lastId !== id) {
      endCommand(channel);
      return false;
    }
    this.#channel = channel;
    if (!this.#returnTimer) post({ type: `${this.#kind}-ready`, id });
    this.#forwardOutput(channel);
    return true;
  }

  #forwardOutput(channel: ClientChannel): void {
    const printed = new PrintedText();
    channel.stderr.resume();
    let nextDueAt = 0;
    const sendPiece = async (flow: Flow, bytes: Bytes) => {
      const data = printed.write(Buffer.from(bytes.buffer));
      if (data && this.#channel === channel) flow.send({ type: `${this.#kind}-data`, data }, data.length);
      const now = performance.now();
      nextDueAt = Math.max(nextDueAt, now - MAX_EARLY_MS) + PIECE_INTERVAL_MS;
      await sleep(Math.max(MIN_PAUSE_MS, nextDueAt - now));
    };
    forwardBytes(channel, sendPiece, MAX_PIECE_LENGTH);
    channel.once("close", () => {
      if (this.#channel !== channel) return;
      this.#channel = undefined;
      post({ type: `${this.#kind}-close` });
    });
  }
}
