import { setTimeout as sleep } from "node:timers/promises";
import type { Client, ClientChannel, SFTPWrapper } from "ssh2";
import { type Answer, call } from "./call.ts";

/** An error of the library when the server opens no further channel. */
interface OpenFailure extends Error {
  reason?: number;
}
const ADMINISTRATIVELY_PROHIBITED = 1;
/** A server still counts a closed channel until it has cleaned up after its command. */
const SERVER_CLEAN_UP_MS = 100;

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

  /** Runs a command. One that runs for the life of the session is `isLongRunning`: nobody waits for its end. */
  async exec(command: string, { isLongRunning = false } = {}): Promise<ClientChannel> {
    const weight = isLongRunning ? 0 : 1;
    const channel = await this.#open<ClientChannel>(weight, (done) => this.#client.exec(command, done));
    channel.once("close", () => {
      this.#activeCommands -= weight;
      this.#wakeNextWaiter();
    });
    return channel;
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

  async #open<Channel>(weight: number, start: (done: Answer<Channel>) => void): Promise<Channel> {
    for (let retriesLeft = 3; ; ) {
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
