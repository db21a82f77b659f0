/** On the root element while the window is moved or resized; the style sheet then holds everything still. */
const WINDOW_MOVING_CLASS = "window-moving";

export const isWindowMoving = (): boolean => document.documentElement.classList.contains(WINDOW_MOVING_CLASS);

export function markWindowMoving(isMoving: boolean): void {
  document.documentElement.classList.toggle(WINDOW_MOVING_CLASS, isMoving);
}
