import type { ILinkHandler } from "@xterm/xterm";
import { shownAddress } from "../../bridge/visible-text.ts";
import { getTooltipPosition } from "../kit/tooltip/placement.ts";
import "../kit/tooltip/tooltip.css";

/** Handles the links that a program marks. Their text can claim anything, so the pointer shows their address. */
export function createLinkHandler(): Required<Pick<ILinkHandler, "activate" | "hover">> & { leave(): void } {
  const tooltip = Object.assign(document.createElement("div"), {
    className: "ui-tooltip terminal-link-address",
    role: "tooltip",
  });
  return {
    activate: (_event, address) => openLink(address),
    hover({ clientX, clientY }, address) {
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
export function openLink(address: string): void {
  window.open(address, "_blank", "noopener,noreferrer");
}
