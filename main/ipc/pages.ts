import type { EventChannel, EventPayload, Unsubscribe } from "../../bridge/catalogue.ts";
import { encodeEvent } from "../../bridge/wire.ts";
import type { AppWindow } from "../../desktop/types.ts";
import { runCleanups, Scope } from "../utils/scope.ts";

const HIGH_WATER_MARK_BYTES = 512 * 1024;
const LOW_WATER_MARK_BYTES = 128 * 1024;

const pages = new Map<number, AppWindow>();
const windowScopes = new Map<number, Scope>();
const pageGoneListeners = new Set<(windowId: number) => unknown>();
const documentGoneListeners = new Set<(windowId: number) => unknown>();

export function addPage(window: AppWindow): void {
  pages.set(window.id, window);
  const scope = new Scope(`window ${window.id}`);
  windowScopes.set(window.id, scope);
  const notify = (listeners: Iterable<(windowId: number) => unknown>) =>
    runCleanups(
      `window ${window.id}`,
      Array.from(listeners, (listener) => () => listener(window.id)),
    );
  window.on("documentGone", () => void notify(documentGoneListeners));
  window.on("closed", () => {
    pages.delete(window.id);
    windowScopes.delete(window.id);
    void scope.end();
    void notify([...documentGoneListeners, ...pageGoneListeners]);
  });
}

/** The scope of the page's window. It ends when the window closes, not when the page is reloaded. */
export const windowScope = (windowId: number): Scope => windowScopes.get(windowId) ?? Scope.ended(`window ${windowId}`);

/** The window that shows the page, or undefined if it has closed. */
export const windowOfPage = (windowId: number): AppWindow | undefined => pages.get(windowId);

/** All windows whose pages communicate with the core, oldest first. */
export const openWindows = (): AppWindow[] => [...pages.values()];

/** Calls the listener when a page's window has closed, so that services can discard what they keep for that page. */
export function onPageGone(listener: (windowId: number) => unknown): Unsubscribe {
  pageGoneListeners.add(listener);
  return () => pageGoneListeners.delete(listener);
}

/**
 * Calls the listener when a page's document is gone, because of a reload, a crash or the closing of its window. Use it
 * to end work whose result only that document could use.
 */
export function onDocumentGone(listener: (windowId: number) => unknown): void {
  documentGoneListeners.add(listener);
}

/**
 * Sends an event to a page. Events and replies arrive in the order in which they were sent. Returns false if the page
 * cannot keep up: the caller should then wait for `pageCaughtUp` before it sends more bulk data.
 */
export function sendToPage<Name extends EventChannel>(
  windowId: number,
  channel: Name,
  ...payload: EventPayload<Name>
): boolean {
  const window = pages.get(windowId);
  if (!window) return true;
  window.send(encodeEvent(channel, payload));
  return window.unreadBytes <= HIGH_WATER_MARK_BYTES;
}

/** Completes when a page has read most of what it was sent, or is gone. */
export async function pageCaughtUp(windowId: number): Promise<void> {
  await pages.get(windowId)?.caughtUp(LOW_WATER_MARK_BYTES);
}

export function sendToEveryPage<Name extends EventChannel>(channel: Name, ...payload: EventPayload<Name>): void {
  for (const windowId of pages.keys()) sendToPage(windowId, channel, ...payload);
}
