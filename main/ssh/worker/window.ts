import { createRequire } from "node:module";
import type { Channel } from "ssh2";

interface ChannelWindow {
  incoming: { window: number };
}
const { MAX_WINDOW, windowAdjust }: { MAX_WINDOW: number; windowAdjust(channel: ChannelWindow): void } = createRequire(
  import.meta.url,
)("ssh2/lib/Channel.js");

const RENEW_AFTER_BYTES = 128 * 1024;
const UNREAD_BYTES = 64 * 1024;

/**
 * Lets the server send as much more as has been read. The library waits until half of the window is used up, and a
 * server far away then stands idle half of the time. Called after each read, so that a slow reader still holds it back.
 */
export function renewWindow(channel: Channel): void {
  const { incoming } = channel as unknown as ChannelWindow;
  if (MAX_WINDOW - incoming.window >= RENEW_AFTER_BYTES) windowAdjust(channel as unknown as ChannelWindow);
}

/**
 * Lets the server send no more once something waits to be read. The library would gather two windows of output first,
 * and the server a third.
 */
export function holdBackEarly(channel: Channel): void {
  const { _readableState: reading } = channel as unknown as { _readableState: { highWaterMark: number } };
  reading.highWaterMark = UNREAD_BYTES;
}
