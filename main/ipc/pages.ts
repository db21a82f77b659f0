import type { EventChannel, EventPayload, Unsubscribe } from "../../bridge/catalogue.ts";
import type { CoreMessage } from "../../bridge/wire.ts";
import type { AppWindow } from "../../desktop/types.ts";

const HOLD_BACK_ABOVE_BYTES = 512 * 1024;
const GO_ON_BELOW_BYTES = 128 * 1024;

const pages = new Map<number, AppWindow>();
const pageGoneListeners = new Set<(pageId: number) => void>();

export function addPage(window: AppWindow): void {
  pages.set(window.id, window);
  window.on("closed", () => {
    pages.delete(window.id);
    for (const listener of pageGoneListeners) listener(window.id);
  });
}

/** The window that shows the page, as long as it exists. */
export const windowOfPage = (pageId: number): AppWindow | undefined => pages.get(pageId);

/** Every window whose page talks to the core, oldest first. */
export const openWindows = (): AppWindow[] => [...pages.values()];

/** Hears of every page that has gone. What a page has asked for ends then. */
export function onPageGone(listener: (pageId: number) => void): Unsubscribe {
  pageGoneListeners.add(listener);
  return () => pageGoneListeners.delete(listener);
}

/**
 * Sends an event to a page. Events and replies reach it in the order in which they were sent. False asks the caller to
 * hold its flood back until `pageCaughtUp`, because the page is slower than what it gets.
 */
export function sendToPage<Name extends EventChannel>(
  pageId: number,
  channel: Name,
  ...payload: EventPayload<Name>
): boolean {
  const window = pages.get(pageId);
  if (!window) return true;
  window.send(JSON.stringify([channel, payload] satisfies CoreMessage));
  return window.unreadBytes <= HOLD_BACK_ABOVE_BYTES;
}

/** Settles when a page has read most of what it was sent, or has gone. */
export async function pageCaughtUp(pageId: number): Promise<void> {
  await pages.get(pageId)?.caughtUp(GO_ON_BELOW_BYTES);
}

export function sendToEveryPage<Name extends EventChannel>(channel: Name, ...payload: EventPayload<Name>): void {
  for (const pageId of pages.keys()) sendToPage(pageId, channel, ...payload);
}
