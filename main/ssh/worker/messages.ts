import { parentPort } from "node:worker_threads";
import { MAX_REMOTE_PATH_LENGTH } from "../../../bridge/limits.ts";
import type { MessageFromWorker, MessageToWorker } from "../protocol.ts";

export type MessageOf<Type extends MessageToWorker["type"]> = MessageToWorker & { type: Type };

/** The handlers that a part of the worker provides, by message type. */
export type Handlers<Type extends MessageToWorker["type"]> = { [Name in Type]: (message: MessageOf<Name>) => void };

let isLinkLost = false;

/**
 * Stops answering requests, because the link is lost. The core fails them all when it learns of that, and reconnects if
 * there were any.
 */
export function leaveRequestsOpen(): void {
  isLinkLost = true;
}

/** Writes a line to the core's debug log. */
export function debugLog(message: string): void {
  post({ type: "debug", message });
}

/** Buffers in `transferList` move to the core without being copied; nothing here may touch them afterwards. */
export function post(message: MessageFromWorker, transferList: ArrayBuffer[] = []): void {
  if (isLinkLost && "id" in message) return;
  parentPort?.postMessage(withShortTexts(message), transferList);
}

/** Fields that contain more than one text or name. Their senders limit the length of each. */
const LONG_FIELDS: ReadonlySet<string> = new Set(["data", "output", "rows"]);

/** Shortens the texts in a message, because a name or an error text from a server may be as long as a packet. */
function withShortTexts<Value>(value: Value): Value {
  if (typeof value === "string") return value.slice(0, MAX_REMOTE_PATH_LENGTH) as Value;
  if (typeof value !== "object" || value === null || ArrayBuffer.isView(value)) return value;
  if (Array.isArray(value)) return value.map(withShortTexts) as Value;
  const entries = Object.entries(value).map(([name, field]) => [
    name,
    LONG_FIELDS.has(name) ? field : withShortTexts(field),
  ]);
  return Object.fromEntries(entries) as Value;
}
