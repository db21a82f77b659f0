import type { Failure } from "./error-kinds.ts";

/** What a page sends to the core, as JSON text. A one-way message has the id 0; a request gets a reply with its id. */
export type PageMessage = [id: number, channel: string, args: unknown[]];

/** What the core sends to a page: an event, or the reply to a request. */
export type CoreMessage =
  | [channel: string, payload: unknown[]]
  | [id: number, succeeded: true, result?: unknown]
  | [id: number, succeeded: false, failure: Failure];

/**
 * These events also travel from page to core. With `[isListening]`, the page announces whether anything there listens,
 * and acknowledges each event that it gets.
 */
export const ANNOUNCED_EVENTS = ["updater:on-progress", "window:close-requested"] as const;
export type AnnouncedEvent = (typeof ANNOUNCED_EVENTS)[number];

/**
 * Terminal output comes in floods. The page acknowledges what it has processed by a message of the same name, as
 * `[sessionId, characters]`, and the core sends only so much ahead.
 */
export const FLOOD_EVENT = "ssh:data";

/** These carry an id and a long text, which may be full of what JSON would have to escape. */
const TEXT_EVENTS = [FLOOD_EVENT, "sftp:text-part"];

/** A long text follows its event as it is, on the next line. */
export function encodeEvent(channel: string, payload: unknown[]): string {
  if (!TEXT_EVENTS.includes(channel)) return JSON.stringify([channel, payload] satisfies CoreMessage);
  const [id, text] = payload;
  return `${JSON.stringify([channel, [id]] satisfies CoreMessage)}\n${text}`;
}
