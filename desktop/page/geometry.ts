import type { CallDesktop, PageCall } from "./page-call.ts";

/**
 * Runs in each page whose window has a frame that the system draws. The page draws its own window buttons if there is
 * none, which it finds out by comparing the outer with the inner size. Some browsers do not count the frame, so the
 * outer height is made at least one pixel larger.
 */
export function countSystemFrame(): void {
  const readOuterHeight = Object.getOwnPropertyDescriptor(window, "outerHeight")?.get;
  if (!readOuterHeight) return;
  const fullScreen = matchMedia("(display-mode: fullscreen)");
  const get = () => Math.max(readOuterHeight.call(window), innerHeight + (fullScreen.matches ? 0 : 1));
  Object.defineProperty(window, "outerHeight", { get });
  dispatchEvent(new Event("resize"));
}

/** Reports the window's position and size and the work area of its display to the desktop. Part of `pageScript`. */
export function reportGeometry(calls: typeof PageCall, desktop: CallDesktop): void {
  const IDLE_POLL_MS = 250;
  const MOVING_POLL_MS = 60;

  // A page gets no event when its window moves, so the position is polled.
  let geometry = "";
  let pollTimer = 0;
  const pollGeometry = () => {
    clearTimeout(pollTimer);
    // After a monitor has gone, the others may only have moved.
    const { availLeft, availTop, availWidth, availHeight } = screen as Screen & { availLeft: number; availTop: number };
    const area = [availLeft, availTop, availWidth, availHeight];
    const current = [screenX, screenY, outerWidth, outerHeight, ...area].join();
    // In a new document, the window's position and size are zero at first.
    const hasChanged = outerWidth > 0 && current !== geometry;
    if (hasChanged) desktop(calls.geometry + current);
    geometry = current;
    if (document.hidden && !hasChanged && outerWidth > 0) return;
    pollTimer = setTimeout(pollGeometry, hasChanged ? MOVING_POLL_MS : IDLE_POLL_MS) as unknown as number;
  };
  addEventListener("resize", pollGeometry);
  document.addEventListener("visibilitychange", () => {
    // A window that is minimised or restored keeps its geometry. Sending it again makes the desktop read the new state.
    desktop(calls.geometry + geometry);
    pollGeometry();
  });
  pollGeometry();
}
