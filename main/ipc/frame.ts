import { z } from "zod";
import { ownedSession, ownedTransfer, type RateLimit } from "../../bridge/catalogue/declare.ts";
import {
  CATALOGUE,
  type ChannelArguments,
  type ChannelKey,
  type ChannelResult,
  IPC_CHANNELS,
  type MessageChannel,
  type RequestChannel,
} from "../../bridge/catalogue.ts";
import { kindOf, sentenceOf } from "../../bridge/error-kinds.ts";
import { parse } from "../../bridge/records/rules.ts";
import { type AnnouncedEvent, type CoreMessage, FLOOD_EVENT, type PageMessage } from "../../bridge/wire.ts";
import type { AppWindow } from "../../desktop/types.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { ipcRateLimiter, requireSessionAccess, requireTransferAccess } from "./access.ts";
import { isTrustedRendererUrl } from "./own-page.ts";
import { addPage, sendToPage } from "./pages.ts";

/** Describes the sender of a message to its handler. */
export interface IpcEvent {
  /** The id of the page that sent the message. It stays the same when the page is reloaded. */
  readonly windowId: number;
  readonly window: AppWindow;
  readonly senderUrl: string;
}

type Answer<Name extends RequestChannel> = ChannelResult<Name> | Promise<ChannelResult<Name>>;
type Listener = (event: IpcEvent, ...args: never[]) => unknown;

const requestListeners = new Map<string, Listener>();
const messageListeners = new Map<string, Listener>();

/**
 * Registers the handler of a request. Its arguments have been validated; what it returns or throws is sent to the page.
 */
export function registerHandle<Name extends RequestChannel>(
  channel: Name,
  listener: (event: IpcEvent, ...args: ChannelArguments<Name>) => Answer<Name>,
): void {
  register(requestListeners, channel, listener as Listener);
}

/**
 * Registers the handler of a one-way message. A failure is only logged, unless the catalogue says that it is reported
 * to the page.
 */
export function registerOn<Name extends MessageChannel>(
  channel: Name,
  listener: (event: IpcEvent, ...args: ChannelArguments<Name>) => unknown,
): void {
  register(messageListeners, channel, listener as Listener);
}

/** Registers the handler that is called when a page starts or stops listening to an event. */
export function registerAnnouncement(
  channel: AnnouncedEvent,
  listener: (event: IpcEvent, isListening: boolean) => void,
): void {
  register(messageListeners, channel, listener as Listener);
}

/** Registers the handler that is called when a page has processed `length` characters of a session's output. */
export function registerOutputAck(listener: (event: IpcEvent, sessionId: string, length: number) => void): void {
  register(messageListeners, FLOOD_EVENT, listener as Listener);
}

/** Fails if a request or message in the catalogue has no handler. */
export function assertEveryChannelHandled(...exceptions: string[]): void {
  const listenersOf = { request: requestListeners, message: messageListeners };
  const unhandled = Object.values(CATALOGUE).filter(
    ({ kind, name }) => kind !== "event" && !listenersOf[kind].has(name) && !exceptions.includes(name),
  );
  if (unhandled.length > 0) throw new Error(`No handler answers ${unhandled.map(({ name }) => name).join(", ")}`);
}

function register(listeners: Map<string, Listener>, channel: string, listener: Listener) {
  if (listeners.has(channel)) throw new Error(`The channel ${channel} has a handler already`);
  listeners.set(channel, listener);
}

/** Lets a window's page communicate with the core for as long as the window exists. */
export function attachPage(window: AppWindow): void {
  addPage(window);
  window.on("message", (text, senderUrl, documentId) => {
    const event = { windowId: window.id, window, senderUrl };
    const message = parseMessage(text);
    if (!message) return debugLog("security", `Dropped a malformed IPC message from ${senderUrl || "<empty>"}`);
    const [id, channel, args] = message;
    if (id === 0) handleMessage(event, channel, args);
    else void answerRequest(event, documentId, id, channel, args);
  });
}

function parseMessage(text: string): PageMessage | undefined {
  try {
    const [id, channel, args]: unknown[] = JSON.parse(text);
    return typeof id === "number" && typeof channel === "string" && Array.isArray(args)
      ? [id, channel, args]
      : undefined;
  } catch {
    return undefined; // no JSON, or no list
  }
}

/**
 * Sends the answer only to the document that made the request. After a reload, the new document numbers its requests
 * from the start, so it would take the answer for one of its own.
 */
async function answerRequest(event: IpcEvent, documentId: number, id: number, channel: string, args: unknown[]) {
  let reply: string;
  const encode = (message: CoreMessage) => JSON.stringify(message); // Fails for a result that is too long for a text.
  try {
    if (!isTrustedRendererUrl(event.senderUrl)) {
      debugLog("security", `Blocked IPC invoke ${channel} from ${event.senderUrl || "<empty>"}`);
      throw new Error("IPC sender is not trusted");
    }
    const listener = requestListeners.get(channel);
    if (!listener) throw new Error("No handler answers this request");
    const result = await listener(event, ...checkedArguments(event, channel, args));
    reply = encode(result === undefined ? [id, true] : [id, true, result]);
  } catch (error) {
    const rate = RULES.get(channel)?.rate;
    if (rate && kindOf(error) === "cancelled") ipcRateLimiter.takeBack(`${event.windowId}:${rate.action}`);
    reply = encode([id, false, { error: messageOf(error), kind: kindOf(error), sentence: sentenceOf(error) }]);
  }
  event.window.send(reply, documentId);
}

function handleMessage(event: IpcEvent, channel: string, args: unknown[]) {
  const report = (error: unknown) => {
    if (RULES.get(channel)?.reportsFailure) {
      sendToPage(event.windowId, IPC_CHANNELS.IPC_ERROR, channel, messageOf(error));
    }
  };
  if (!isTrustedRendererUrl(event.senderUrl)) {
    debugLog("security", `Blocked IPC message ${channel} from ${event.senderUrl || "<empty>"}`);
    report("IPC sender is not trusted");
    return;
  }
  const listener = messageListeners.get(channel);
  if (!listener) return;
  try {
    const result = listener(event, ...checkedArguments(event, channel, args));
    if (result instanceof Promise) {
      result.catch((error) => {
        debugLog("security", `Rejected async IPC message ${channel}: ${messageOf(error)}`);
        report(error);
      });
    }
  } catch (error) {
    debugLog("security", `Rejected IPC message ${channel}: ${messageOf(error)}`);
    report(error);
  }
}

type Schema = Parameters<typeof parse>[0];
interface ChannelRules {
  rate?: RateLimit;
  reportsFailure?: true;
  /** The arguments, in the order in which they are validated. */
  args: { index: number; schema: Schema }[];
}

/** Session ownership is checked first, so that a page learns nothing about a session that it does not own. */
const checkStage = (schema: Schema) => (schema === ownedSession ? 0 : schema === ownedTransfer ? 2 : 1);

/**
 * Pages also send messages on event channels: whether they listen to an announced event, or how much terminal output
 * they have processed.
 */
const schemasOf = (entry: (typeof CATALOGUE)[ChannelKey]): readonly Schema[] => {
  if (entry.kind !== "event") return entry.args;
  return entry.name === FLOOD_EVENT ? [ownedSession, z.int().min(0)] : [z.boolean()];
};

const RULES = new Map<string, ChannelRules>(
  Object.values(CATALOGUE).map((entry) => {
    const args = schemasOf(entry).map((schema, index) => ({ index, schema }));
    args.sort((one, other) => checkStage(one.schema) - checkStage(other.schema));
    return [entry.name, { ...(entry.kind !== "event" && entry.options), args }];
  }),
);

/** Checks the rate limit before the arguments, so that invalid requests count too. */
function checkedArguments(event: IpcEvent, channel: string, given: unknown[]): never[] {
  const { rate, args } = RULES.get(channel) as ChannelRules;
  if (rate) ipcRateLimiter.check(`${event.windowId}:${rate.action}`, rate.perMinute, 60_000);
  const checked: unknown[] = [];
  for (const { index, schema } of args) {
    if (schema === ownedSession) checked[index] = requireSessionAccess(event, given[index]);
    else if (schema === ownedTransfer) checked[index] = requireTransferAccess(event, given[index]);
    else checked[index] = parse(schema, given[index]);
  }
  return checked as never[];
}
