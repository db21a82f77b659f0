import type { Client, ClientChannel, SFTPWrapper } from "ssh2";

/** An error of the library when the server opens no further channel. */
interface OpenFailure extends Error {
  reason?: number;
}
const ADMINISTRATIVELY_PROHIBITED = 1;

/**
 * Opens the session's command and file channels.
 *
 * Servers allow few at a time, OpenSSH ten with the shell. When one more is refused, this waits until a command ends
 * or a file channel can be spared.
 */
export class Channels {
  readonly #client: Client;
  readonly #waiting: (() => void)[] = [];
  #passing = 0;
  /** Closes a file channel as soon as its work is done; tells whether one can be spared. Set by whoever keeps them. */
  spareOne: () => boolean = () => false;

  constructor(client: Client) {
    this.#client = client;
  }

  /** Runs a command. One that runs for the life of the session is `isLasting`: nobody waits for its end. */
  async exec(command: string, { isLasting = false } = {}): Promise<ClientChannel> {
    const channel = await this.#open<ClientChannel>((done) => this.#client.exec(command, done));
    if (!isLasting) this.#passing += 1;
    channel.once("close", () => {
      if (!isLasting) this.#passing -= 1;
      this.roomMade();
    });
    return channel;
  }

  sftp(): Promise<SFTPWrapper> {
    return this.#open<SFTPWrapper>((done) => this.#client.sftp(done));
  }

  /** One more channel, but only if the server has room for it right now. */
  trySftp(): Promise<SFTPWrapper> {
    return new Promise((resolve, reject) => {
      this.#client.sftp((error, sftp) => (error ? reject(error) : resolve(sftp)));
    });
  }

  roomMade(): void {
    this.#waiting.shift()?.();
  }

  async #open<Channel>(start: (done: (error: Error | undefined, channel: Channel) => void) => void): Promise<Channel> {
    for (;;) {
      try {
        return await new Promise<Channel>((resolve, reject) => {
          start((error, channel) => (error ? reject(error) : resolve(channel)));
        });
      } catch (error) {
        const { reason } = error as OpenFailure;
        const isFull = typeof reason === "number" && reason !== ADMINISTRATIVELY_PROHIBITED;
        if (!isFull || (!this.spareOne() && this.#passing === 0)) throw error;
        await new Promise<void>((resolve) => this.#waiting.push(resolve));
      }
    }
  }
}
