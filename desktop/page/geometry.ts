import type { CallDesktop, PageCall } from "./page-call.ts";

/** Tells the desktop where the window lies and how large it is. Part of `pageScript`. */
export function reportGeometry(calls: typeof PageCall, desktop: CallDesktop, hasSystemFrame: boolean): void {
  const IDLE_POLL_MS = 250;
  const MOVING_POLL_MS = 60;

  // A page tells by its outer size whether there is a frame, and some browsers leave the system's frame out of it.
  const readOuterHeight = Object.getOwnPropertyDescriptor(window, "outerHeight")?.get;
  if (hasSystemFrame && readOuterHeight) {
    const fullScreen = matchMedia("(display-mode: fullscreen)");
    const get = () => Math.max(readOuterHeight.call(window), innerHeight + (fullScreen.matches ? 0 : 1));
    Object.defineProperty(window, "outerHeight", { get });
  }

  // Pages get no event when their window moves.
  let shape = "";
  let pollTimer = 0;
  const pollGeometry = () => {
    clearTimeout(pollTimer);
    const current = [screenX, screenY, outerWidth, outerHeight].join();
    // The window's position and size are not available at once in a new document.
    const hasChanged = outerWidth > 0 && current !== shape;
    if (hasChanged) desktop(calls.shape + current);
    shape = current;
    if (document.hidden && !hasChanged && outerWidth > 0) return;
    pollTimer = setTimeout(pollGeometry, hasChanged ? MOVING_POLL_MS : IDLE_POLL_MS) as unknown as number;
  };
  addEventListener("resize", pollGeometry);
  document.addEventListener("visibilitychange", () => {
    desktop(calls.shape + shape);
    pollGeometry();
  });
  pollGeometry();
}
