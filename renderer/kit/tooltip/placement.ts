/** Between the anchor and the tooltip, in pixels. */
const TOOLTIP_GAP = 12;
/** The least between the tooltip and each edge of the window, in pixels. */
const TOOLTIP_MARGIN = 8;

type Box = Pick<DOMRect, "left" | "top" | "bottom" | "width" | "height">;

/** Below the anchor and centred on it; above where there is no room below. */
export function getTooltipPosition(
  anchor: Box,
  tooltip: Pick<Box, "width" | "height">,
  viewport: { width: number; height: number },
): { left: number; top: number } {
  const maxLeft = Math.max(TOOLTIP_MARGIN, viewport.width - tooltip.width - TOOLTIP_MARGIN);
  const maxTop = Math.max(TOOLTIP_MARGIN, viewport.height - tooltip.height - TOOLTIP_MARGIN);
  const below = anchor.bottom + TOOLTIP_GAP;
  const above = anchor.top - tooltip.height - TOOLTIP_GAP;

  let top = clamp(below, TOOLTIP_MARGIN, maxTop);
  if (below <= viewport.height - tooltip.height - TOOLTIP_MARGIN) top = below;
  else if (above >= TOOLTIP_MARGIN) top = above;

  return { left: clamp(anchor.left + (anchor.width - tooltip.width) / 2, TOOLTIP_MARGIN, maxLeft), top };
}

function clamp(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(value, most));
}
