import { setTimeout as sleep } from "node:timers/promises";
import type { Client, ClientChannel, SFTPWrapper } from "ssh2";
import { coreFailure, kindOf } from "../../../bridge/error-kinds.ts";
import { type Answer, call } from "./call.ts";
import { markCommand, StartUpOutput } from "./marked-command.ts";
import { openCommandChannel, sendSignal, startCommand } from "./ssh2-internals.ts";

/** An error of the library when the server opens no further channel. */
interface OpenFailure extends Error {
  reason?: number;
}
const ADMINISTRATIVELY_PROHIBITED = 1;
/** A server still counts a closed channel until it has cleaned up after its command. */
const SERVER_CLEAN_UP_MS = 100;

export interface ExecOptions {
  /** It runs for the life of the session: nobody waits for its end. */
  isLongRunning?: boolean;
  /** Gives the command up. Until the server has been told of it, it is then never started. */
  signal?: AbortSignal;
}

/**
 * Opens the session's command and file channels.
 *
 * Servers allow few at a time, OpenSSH ten with the shell. When one more is refused, this waits until a command ends
 * or a file channel can be released.
 */
export class Channels {
  readonly #client: Client;
  readonly #waiting: (() => void)[] = [];
  /** Commands that run or are being started, and whose end makes room. */
  #activeCommands = 0;
  /** File channels that were released but still have requests in flight. */
  #releasingChannels = 0;
  #sftpRefusal: Error | undefined;
  /** Closes a file channel as soon as its work is done; tells whether one can be released. Set by whoever keeps them. */
  releaseOne: () => boolean = () => false;

  constructor(client: Client) {
    this.#client = client;
  }

  /**
   * Runs a command with the server's `sh`. Both outputs hold only what the command itself prints, whatever the account's
   * shell is and its start-up files say. The command is running when this completes.
   */
  async exec(command: string, { isLongRunning = false, signal }: ExecOptions = {}): Promise<ClientChannel> {
    const weight = isLongRunning ? 0 : 1;
    const opening = this.#open<ClientChannel>(weight, (done) => openCommandChannel(this.#client, done), signal);
    opening.then(
      (channel) => {
        channel.once("close", () => {
          this.#activeCommands -= weight;
          this.#wakeNextWaiter();
        });
        if (signal?.aborted) endCommand(channel);
      },
      () => {},
    ); // Reported below.
    const channel = await unlessAborted(opening, signal).catch((error) => {
      const isTimeout = signal?.aborted && kindOf(error) === "timeout";
      throw isTimeout ? coreFailure("服务器没有应答，命令没有执行", { kind: "timeout", cause: error }) : error;
    });
    try {
      await unlessAborted(startMarked(channel, command), signal);
      return channel;
    } catch (error) {
      endCommand(channel);
      throw signal?.aborted ? outcomeUnknown(error) : error;
    }
  }

  async sftp(): Promise<SFTPWrapper> {
    // The library leaves a channel open each time that a server without SFTP refuses it; soon there would be no room.
    if (this.#sftpRefusal) throw this.#sftpRefusal;
    try {
      return this.#trackClose(await this.#open<SFTPWrapper>(0, (done) => this.#client.sftp(done)));
    } catch (error) {
      if (error instanceof Error && /Unable to start subsystem/.test(error.message)) this.#sftpRefusal = error;
      throw error;
    }
  }

  /** One more file channel, but only if the server has room for it right now. */
  async trySftp(): Promise<SFTPWrapper> {
    return this.#trackClose(await call<SFTPWrapper>((done) => this.#client.sftp(done)));
  }

  #trackClose(sftp: SFTPWrapper): SFTPWrapper {
    return sftp.once("close", () => {
      this.#releasingChannels = Math.max(0, this.#releasingChannels - 1);
      this.#wakeNextWaiter();
    });
  }

  #wakeNextWaiter(): void {
    this.#waiting.shift()?.();
  }

  async #open<Channel>(weight: number, start: (done: Answer<Channel>) => void, signal?: AbortSignal): Promise<Channel> {
    for (let retriesLeft = 3; ; ) {
      if (signal?.aborted) {
        this.#wakeNextWaiter();
        throw signal.reason;
      }
      this.#activeCommands += weight;
      try {
        return await call<Channel>(start);
      } catch (error) {
        this.#activeCommands -= weight;
        const { reason } = error as OpenFailure;
        const isFull = typeof reason === "number" && reason !== ADMINISTRATIVELY_PROHIBITED;
        if (isFull && this.releaseOne()) this.#releasingChannels += 1;
        if (isFull && this.#activeCommands + this.#releasingChannels > 0) {
          await new Promise<void>((resolve) => this.#waiting.push(resolve));
        } else if (isFull && retriesLeft > 0) {
          retriesLeft -= 1;
          await sleep(SERVER_CLEAN_UP_MS);
        } else {
          this.#wakeNextWaiter(); // Whoever waits has nothing to wait for either.
          throw error;
        }
      }
    }
  }
}

async function startMarked(channel: ClientChannel, command: string): Promise<void> {
  const { line, outputMark, errorMark } = markCommand(command);
  const output = new StartUpOutput(channel, outputMark);
  const errors = new StartUpOutput(channel.stderr, errorMark);
  await call<void>((started) => startCommand(channel, line, started));
  await output.ended.catch(() => {
    // An account without a shell, or one that only serves files.
    const reason = errors.lastWords || output.lastWords || "-";
    throw coreFailure("服务器不能执行命令: {}", { kind: "unsupported", values: [reason] });
  });
}

/** A command that was sent and then given up may run all the same, as on a link that comes back later. */
export function outcomeUnknown(reason: unknown): unknown {
  if (kindOf(reason) !== "timeout") return reason;
  return coreFailure("命令没有及时完成，可能仍会执行", { kind: "timeout", cause: reason });
}

/** Closing the channel alone would let a silent command run on. */
export function endCommand(channel: ClientChannel): void {
  sendSignal(channel, "TERM");
  channel.close();
  // It emits "close" only once all that came has been read, and its reader may have left.
  channel.removeAllListeners("readable").resume();
}

export function unlessAborted<Result>(task: Promise<Result>, signal: AbortSignal | undefined): Promise<Result> {
  if (!signal) return task;
  const { promise, resolve, reject } = Promise.withResolvers<Result>();
  const abort = () => reject(signal.reason);
  task.then(resolve, reject).finally(() => signal.removeEventListener("abort", abort));
  signal.addEventListener("abort", abort, { once: true });
  if (signal.aborted) abort();
  return promise;
}
