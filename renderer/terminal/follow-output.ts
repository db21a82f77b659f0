import type { Terminal } from "@xterm/xterm";
import { widgetInternals } from "./widget-internals.ts";

/**
 * Once the user has scrolled up, the widget leaves the view where it is. It does so also after a resize or an emptied
 * scrollback has brought the view back to the bottom, and new output would stay below the edge.
 */
export function followOutputAtBottom(terminal: Terminal): void {
  const service = widgetInternals(terminal)._bufferService;
  const scroll = service.scroll.bind(service);
  service.scroll = (eraseAttributes, isWrapped) => {
    const { type, viewportY, baseY } = terminal.buffer.active;
    // The screen of full-screen programs is always at its bottom, and says nothing of the other.
    if (type === "normal" && viewportY === baseY) service.isUserScrolling = false;
    scroll(eraseAttributes, isWrapped);
  };
}
