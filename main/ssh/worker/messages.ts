import { parentPort } from "node:worker_threads";
import type { MessageFromWorker, MessageToWorker } from "../protocol.ts";

export type MessageOf<Type extends MessageToWorker["type"]> = MessageToWorker & { type: Type };

/** What a part of the worker does with the messages that are its own. */
export type Handlers<Type extends MessageToWorker["type"]> = { [Name in Type]: (message: MessageOf<Name>) => void };

/** Buffers in `handOver` move to the core without being copied; nothing here may touch them afterwards. */
export function post(message: MessageFromWorker, handOver: ArrayBuffer[] = []): void {
  parentPort?.postMessage(message, handOver);
}
