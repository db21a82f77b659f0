import { StringDecoder } from "node:string_decoder";
import type { ClientChannel } from "ssh2";
import { type Channels, endCommand } from "./channels.ts";
import { failureOf } from "./error-text.ts";
import { type Handlers, post } from "./messages.ts";

type Kind = "monitor-shell" | "monitor-process";

/** Two commands that run beside the shell for as long as somebody watches the server: one of each kind. */
export function monitors(channels: Channels): Handlers<`${Kind}-${"open" | "close"}`> {
  const frames = new Monitor("monitor-shell", channels);
  const processes = new Monitor("monitor-process", channels);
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
  #lastId = 0;

  constructor(kind: Kind, channels: Channels) {
    this.#kind = kind;
    this.#channels = channels;
  }

  async open(id: number, command: string): Promise<void> {
    this.close();
    this.#lastId = id;
    try {
      const channel = await this.#channels.exec(command, { isLongRunning: true });
      if (this.#lastId !== id) {
        endCommand(channel);
        throw new Error("The monitor was closed while it was opening");
      }
      this.#channel = channel;
      post({ type: `${this.#kind}-ready`, id });
      this.#forwardOutput(channel);
    } catch (error) {
      post({ type: `${this.#kind}-error`, id, ...failureOf(error) });
    }
  }

  close(): void {
    this.#lastId = 0;
    if (this.#channel) endCommand(this.#channel);
  }

  #forwardOutput(channel: ClientChannel): void {
    const decoder = new StringDecoder("utf8");
    channel.stderr.resume();
    channel.on("data", (bytes: Buffer) => {
      const data = decoder.write(bytes);
      if (data && this.#channel === channel) post({ type: `${this.#kind}-data`, data });
    });
    channel.once("close", () => {
      if (this.#channel !== channel) return;
      this.#channel = undefined;
      post({ type: `${this.#kind}-close` });
    });
  }
}
