import type { FlowMessage } from "../protocol.ts";
import { type Handlers, post } from "./messages.ts";

/** So much of a stream may be in flight to the core, which may be busy with something else. */
const MAX_IN_FLIGHT_SIZE = 512 * 1024;

type WithoutFlow<Message> = Message extends FlowMessage ? Omit<Message, "flow"> : never;

/** Those of which something is in flight. */
const flows = new Map<number, Flow>();
let lastId = 0;

/**
 * Takes to the core what a server can send without end: listings, figures, forwarded connections and the like. Who feeds
 * it reads on only while it has room, so that the server has to wait for the last reader.
 */
export class Flow {
  readonly #id = ++lastId;
  #inFlightSize = 0;
  #resumed: (() => void)[] = [];

  /** The size is about that of the message in memory. */
  send(message: WithoutFlow<FlowMessage>, size: number, transferList?: ArrayBuffer[]): void {
    this.#inFlightSize += size;
    flows.set(this.#id, this);
    post({ ...message, flow: { id: this.#id, size } } as FlowMessage, transferList);
  }

  get hasRoom(): boolean {
    return this.#inFlightSize < MAX_IN_FLIGHT_SIZE;
  }

  /** Completes when the core has taken enough. It takes everything in the end, also when nobody wants it any more. */
  async waitForRoom(): Promise<void> {
    while (!this.hasRoom) await new Promise<void>((resolve) => this.#resumed.push(resolve));
  }

  taken(size: number): void {
    this.#inFlightSize -= size;
    if (this.#inFlightSize === 0) flows.delete(this.#id);
    if (this.hasRoom) for (const resumed of this.#resumed.splice(0)) resumed();
  }
}

export const flowControl: Handlers<"flow-taken"> = {
  "flow-taken": ({ id, size }) => flows.get(id)?.taken(size),
};
