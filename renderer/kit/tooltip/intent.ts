/** Keys that move the focus on purpose. Focus that moves after any other key, or after a click, shows no tooltip. */
const KEYBOARD_NAVIGATION_KEYS = new Set([
  "Tab",
  "ArrowDown",
  "ArrowLeft",
  "ArrowRight",
  "ArrowUp",
  "End",
  "Home",
  "PageDown",
  "PageUp",
]);

let keyboardFocusPending = false;
let resetTimer: ReturnType<typeof setTimeout> | undefined;
let trackingConsumers = 0;
let lastMove: Pick<PointerEvent, "screenX" | "screenY"> | undefined;

/**
 * Starts watching whether focus is moved by a navigation key, and where the pointer moves. However many tooltips there
 * are, the page holds one set of listeners. Call the function returned once, when the tooltip goes away.
 */
export function acquireTooltipFocusTracking(): () => void {
  if (trackingConsumers === 0) {
    document.addEventListener("keydown", trackKey, true);
    document.addEventListener("pointerdown", reset, true);
    document.addEventListener("pointermove", trackPointer, true);
  }
  trackingConsumers += 1;
  return releaseTooltipFocusTracking;
}

function releaseTooltipFocusTracking(): void {
  trackingConsumers = Math.max(0, trackingConsumers - 1);
  if (trackingConsumers > 0) return;
  document.removeEventListener("keydown", trackKey, true);
  document.removeEventListener("pointerdown", reset, true);
  document.removeEventListener("pointermove", trackPointer, true);
  reset();
}

export function shouldShowTooltipForFocus(target: EventTarget | null): boolean {
  return keyboardFocusPending && target instanceof Element && target.matches(":focus-visible");
}

/** The browser also says that the pointer enters an element when that came to lie under it, as after a dialog. */
export function hasPointerMoved({ screenX, screenY }: Pick<PointerEvent, "screenX" | "screenY">): boolean {
  return screenX !== lastMove?.screenX || screenY !== lastMove.screenY;
}

function trackPointer({ screenX, screenY }: PointerEvent): void {
  lastMove = { screenX, screenY };
}

function trackKey(event: KeyboardEvent): void {
  reset();
  if (!KEYBOARD_NAVIGATION_KEYS.has(event.key)) return;
  keyboardFocusPending = true;
  // The focus moves while the key is being handled, which is before this timer's turn.
  resetTimer = setTimeout(reset, 0);
}

function reset(): void {
  keyboardFocusPending = false;
  clearTimeout(resetTimer);
  resetTimer = undefined;
}
