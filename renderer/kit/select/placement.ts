/** The menu's distances, in pixels: from the window's edges and from its trigger. */
const INSET = 8;
const GAP = 4;
const MENU_PADDING = 8;
const MAX_HEIGHT = 196;
const MIN_WIDTH = 120;
const MAX_WIDTH = 280;

/** A fixed place in the window, in pixels. */
export interface MenuPlacement {
  left?: number;
  right?: number;
  top?: number;
  bottom?: number;
  minWidth: number;
  maxWidth: number;
}

interface Surroundings {
  trigger: Pick<DOMRect, "left" | "right" | "top" | "bottom" | "width">;
  viewport: { width: number; height: number };
  optionCount: number;
  optionHeight: number;
  align: "start" | "end";
}

/** Below the trigger, or above it when there is too little room below and more above. */
export function placeSelectMenu({ trigger, viewport, optionCount, optionHeight, align }: Surroundings): MenuPlacement {
  const expectedHeight = Math.min(MAX_HEIGHT, Math.max(optionHeight, optionCount * optionHeight + MENU_PADDING));
  const roomBelow = viewport.height - trigger.bottom - INSET;
  const upward = roomBelow < expectedHeight && trigger.top > roomBelow;

  const minWidth = Math.min(Math.max(trigger.width, MIN_WIDTH), Math.max(0, viewport.width - 2 * INSET));
  const preferred = align === "end" ? viewport.width - trigger.right : trigger.left;
  const offset = Math.min(Math.max(INSET, preferred), Math.max(INSET, viewport.width - minWidth - INSET));

  return {
    ...(align === "end" ? { right: offset } : { left: offset }),
    ...(upward ? { bottom: viewport.height - trigger.top + GAP } : { top: trigger.bottom + GAP }),
    minWidth,
    maxWidth: Math.min(MAX_WIDTH, viewport.width - offset - INSET),
  };
}
