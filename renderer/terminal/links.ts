import type { Terminal } from "@xterm/xterm";
import { shownAddress } from "../../bridge/visible-text.ts";
import { getTooltipPosition } from "../kit/tooltip/placement.ts";
import "../kit/tooltip/tooltip.css";

/** A first click may become a double click, which selects. */
const DOUBLE_CLICK_MS = 400;

/**
 * Handles addresses in the text and the links that a program marks. The text of these can claim anything, so the
 * pointer shows their address.
 */
export function createLinkHandler(widget: Terminal) {
  const tooltip = Object.assign(document.createElement("div"), {
    className: "ui-tooltip terminal-link-address",
    role: "tooltip",
  });
  return {
    activate({ button, shiftKey }: MouseEvent, address: string) {
      // A program that uses the mouse has already received this click, unless Shift was held.
      if (widget.modes.mouseTrackingMode !== "none" && !shiftKey) return;
      // The terminal reports every button, and the end of a selection inside the link too.
      if (button !== 0 || widget.hasSelection()) return;
      setTimeout(() => widget.hasSelection() || openLink(address), DOUBLE_CLICK_MS);
    },
    hover({ clientX, clientY }: MouseEvent, address: string) {
      tooltip.textContent = shownAddress(address);
      document.body.append(tooltip);
      const { left, top } = getTooltipPosition(new DOMRect(clientX, clientY), tooltip.getBoundingClientRect(), {
        width: window.innerWidth,
        height: window.innerHeight,
      });
      Object.assign(tooltip.style, { left: `${left}px`, top: `${top}px` });
    },
    leave: () => tooltip.remove(),
  };
}

/** The core hands the address to the system, and opens no window for it. */
function openLink(address: string): void {
  window.open(address, "_blank", "noopener,noreferrer");
}
