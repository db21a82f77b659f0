import { topDialogOverlay } from "../kit/dialog/focus.ts";
import { focusTerminalInFront } from "../terminal/terminal-cache.ts";

/** These have the keys while they are open, and give the focus back themselves. */
const MENUS = '[role="menu"], .ui-select-menu';
/** Where one types or moves about, unlike a button, which the next space would press. */
const PLACES = "input:enabled, textarea:enabled, [contenteditable=true], [data-path], .terminal-pane__screen";

/**
 * Keys must always lead somewhere. When what had the focus has gone or can no longer be used, or the user has clicked on
 * nothing, the focus goes back to where he was, to what is left around it, or else to the terminal in front. Dialogs
 * look after their own focus.
 */
export function recoverLostFocus(): () => void {
  /** What had the focus last, and all that it lay in. */
  let trail: HTMLElement[] = [];
  const remember = ({ target }: FocusEvent) => {
    if ((target as Element).closest(MENUS)) return;
    trail = [];
    for (let element = target as HTMLElement | null; element; element = element.parentElement) trail.push(element);
  };
  const recover = () => {
    const isLost = document.activeElement === document.body && document.hasFocus();
    // Text that is selected would no longer be.
    if (!isLost || topDialogOverlay() || document.querySelector(MENUS) || `${getSelection()}` !== "") return;
    placeLeftOf(trail)?.focus({ preventScroll: true });
    if (document.activeElement === document.body) focusTerminalInFront();
  };
  // Whoever moves the focus on purpose does so within a frame.
  const recoverSoon = () => requestAnimationFrame(() => requestAnimationFrame(recover));
  const lose = ({ relatedTarget }: FocusEvent) => void (relatedTarget ?? recoverSoon());

  const listeners = new AbortController();
  const options = { capture: true, signal: listeners.signal };
  document.addEventListener("focusin", remember, options);
  document.addEventListener("focusout", lose, options);
  document.addEventListener("mouseup", recoverSoon, options);
  document.addEventListener("keyup", recoverSoon, options);
  return () => listeners.abort();
}

function placeLeftOf([last, ...around]: HTMLElement[]): HTMLElement | null {
  if (!last) return null;
  if (last.isConnected && last.matches(":disabled")) {
    const controls = around.map((element) => element.querySelector<HTMLElement>("button:enabled"));
    return controls.find((control) => control !== null) ?? null;
  }
  if (last.isConnected) return last.matches(PLACES) && last.checkVisibility() ? last : null;
  const left = around.filter((element) => element.isConnected && element !== document.body);
  for (const element of left) {
    const entry = element.querySelector<HTMLElement>('[data-path][tabindex="0"]');
    if (entry || element.matches("[tabindex]")) return entry ?? element;
  }
  return null;
}
