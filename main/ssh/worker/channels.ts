import { setTimeout as sleep } from "node:timers/promises";
import type { Client, ClientChannel, SFTPWrapper } from "ssh2";
import { coreFailure, kindOf } from "../../../bridge/error-kinds.ts";
import { type Answer, call } from "./call.ts";
import { markCommand, StartUpOutput } from "./marked-command.ts";
import { type LibraryError, openCommandChannel, sendSignal, startCommand } from "./ssh2-internals.ts";

const ADMINISTRATIVELY_PROHIBITED = 1;
/** A server still counts a closed channel until it has cleaned up after its command. */
const SERVER_CLEAN_UP_MS = 100;
/** Most commands end sooner. Who has waited longer has another channel closed. */
const PATIENCE_MS = 1000;

/** What can do without its channel for a while when the server allows no more, in the order in which they are closed. */
const DISPENSABLE = ["transfer speed", "processes", "figures", "files"] as const;
type Dispensable = (typeof DISPENSABLE)[number];

export interface ExecOptions {
  /** It runs for the life of the session: nobody waits for its end. */
  isLongRunning?: boolean;
  /** Gives the command up. Until the server has been told of it, it is then never started. */
  signal?: AbortSignal;
}

/**
 * Opens the session's command and file channels.
 *
 * Servers allow few at a time, OpenSSH ten with the shell. When one more is refused, this waits until a command ends, or
 * has another channel closed that can come back later.
 */
export class Channels {
  readonly #client: Client;
  readonly #waiting: (() => void)[] = [];
  /** Commands that run or are being started, and whose end makes room. */
  #activeCommands = 0;
  /** Channels that were given up for others but still have work to finish. */
  #releasingChannels = 0;
  #sftpRefusal: Error | undefined;
  readonly #releases = new Map<Dispensable, () => boolean>();
  readonly #isRoot: boolean;
  readonly #processGroups = new WeakMap<ClientChannel, number>();

  constructor(client: Client, username: string) {
    this.#client = client;
    this.#isRoot = username === "root";
  }

  get isRunningCommands(): boolean {
    return this.#activeCommands > 0;
  }

  /** `release` closes a channel as soon as its work is done, and tells whether there is one. */
  canRelease(what: Dispensable, release: () => boolean): void {
    this.#releases.set(what, release);
  }

  /**
   * Runs a command with the server's `sh`. Both outputs hold only what the command itself prints, whatever the account's
   * shell is and its start-up files say. The command is running when this completes.
   */
  async exec(command: string, { isLongRunning = false, signal }: ExecOptions = {}): Promise<ClientChannel> {
    const weight = isLongRunning ? 0 : 1;
    const opening = this.#open<ClientChannel>((done) => openCommandChannel(this.#client, done), {
      weight,
      displaces: isLongRunning ? "transfer speed" : "files",
      signal,
    });
    opening.then(
      (channel) => {
        channel.once("close", () => {
          this.#activeCommands -= weight;
          if (isLongRunning) this.#noteRelease();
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
      const started = startMarked(channel, command).then((processGroup) => {
        this.#processGroups.set(channel, processGroup);
      });
      await unlessAborted(started, signal);
      return channel;
    } catch (error) {
      endCommand(channel);
      throw signal?.aborted ? outcomeUnknown(error) : error;
    }
  }

  /** Ends a command that runs, with all that it has started. */
  end(channel: ClientChannel): void {
    endCommand(channel);
    const processGroup = this.#processGroups.get(channel);
    // OpenSSH passes no signal on to what runs as root.
    if (this.#isRoot && processGroup) this.exec(`kill -TERM -${processGroup}`).then(endCommand, () => {}); // It is only tried.
  }

  async sftp(): Promise<SFTPWrapper> {
    // The library leaves a channel open each time that a server without SFTP refuses it; soon there would be no room.
    if (this.#sftpRefusal) throw this.#sftpRefusal;
    try {
      return this.#trackClose(
        await this.#open<SFTPWrapper>((done) => this.#client.sftp(done), { displaces: "figures" }),
      );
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
      this.#noteRelease();
      this.#wakeNextWaiter();
    });
  }

  #noteRelease(): void {
    this.#releasingChannels = Math.max(0, this.#releasingChannels - 1);
  }

  #wakeNextWaiter(): void {
    this.#waiting.shift()?.();
  }

  async #open<Channel>(
    start: (done: Answer<Channel>) => void,
    { weight = 0, displaces, signal }: { weight?: number; displaces: Dispensable; signal?: AbortSignal | undefined },
  ): Promise<Channel> {
    let isPatient = true;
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
        const { reason } = error as LibraryError;
        const isFull = typeof reason === "number" && reason !== ADMINISTRATIVELY_PROHIBITED;
        const isRoomComing = () => this.#activeCommands + this.#releasingChannels > 0;
        if (isFull && this.#releaseOne(isPatient && isRoomComing() ? "transfer speed" : displaces)) {
          this.#releasingChannels += 1;
        }
        if (isFull && isRoomComing()) {
          // A command that closes no other channel waits without a limit.
          isPatient = await this.#nextEnd(displaces === "transfer speed" ? undefined : PATIENCE_MS);
        } else if (isFull && retriesLeft > 0) {
          retriesLeft -= 1;
          await sleep(SERVER_CLEAN_UP_MS);
        } else {
          this.#wakeNextWaiter(); // The others that wait would not get a channel either.
          throw error;
        }
      }
    }
  }

  /** Closes the first channel that can be missed, in the order of `DISPENSABLE` up to `last`. */
  #releaseOne(last: Dispensable): boolean {
    const candidates = DISPENSABLE.slice(0, DISPENSABLE.indexOf(last) + 1);
    return candidates.some((what) => this.#releases.get(what)?.() ?? false);
  }

  /** Completes when a channel has ended, with false when none has for so long. */
  #nextEnd(patienceMs: number | undefined): Promise<boolean> {
    return new Promise((resolve) => {
      const wake = () => {
        clearTimeout(timer);
        resolve(true);
      };
      const giveUp = () => {
        this.#waiting.splice(this.#waiting.indexOf(wake), 1);
        resolve(false);
      };
      const timer = patienceMs === undefined ? undefined : setTimeout(giveUp, patienceMs);
      this.#waiting.push(wake);
    });
  }
}

async function startMarked(channel: ClientChannel, command: string): Promise<number> {
  const { line, outputMark, errorMark } = markCommand(command);
  const output = new StartUpOutput(channel, outputMark);
  const errors = new StartUpOutput(channel.stderr, errorMark);
  await call<void>((started) => startCommand(channel, line, started));
  channel.end(); // Whatever reads its input, be it a start-up file that asks something, must not wait for ever.
  return output.ended.catch(() => {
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
