import type { FlowMessage } from "../protocol.ts";
import { type Handlers, post } from "./messages.ts";

/** How much of a flow may be in flight to the core, which may be busy with something else. */
const MAX_IN_FLIGHT_SIZE = 512 * 1024;

type WithoutFlow<Message> = Message extends FlowMessage ? Omit<Message, "flow"> : never;

/** The flows that have something in flight, by id. */
const flows = new Map<number, Flow>();
let lastId = 0;

/**
 * Sends to the core what a server can send without end, such as listings, live figures and forwarded connections. Its
 * user reads on from the server only while the flow has room, so a slow receiver holds the server back.
 */
export class Flow {
  readonly #id = ++lastId;
  #inFlightSize = 0;
  #resumed: (() => void)[] = [];

  /** `size` is about the size of the message in memory. */
  send(message: WithoutFlow<FlowMessage>, size: number, transferList?: ArrayBuffer[]): void {
    this.#inFlightSize += size;
    flows.set(this.#id, this);
    post({ ...message, flow: { id: this.#id, size } } as FlowMessage, transferList);
  }

  get hasRoom(): boolean {
    return this.#inFlightSize < MAX_IN_FLIGHT_SIZE;
  }

  /**
   * Resolves when there is room again. This always happens, because the core also acknowledges data that nobody needs
   * any more.
   */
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
