import { dialogOf, focusAnswer, topDialogOverlay } from "./focus.ts";

/**
 * A dialog can come up by itself, while the user types or clicks somewhere else. Such an "unasked" dialog is drawn at
 * once, but keys go where they went until the user pauses. Only then does it take the focus, and on no answer at first:
 * what is typed without looking answers nothing.
 */

/** So long a pause in typing and clicking, with the dialog in view, means that the user has seen it. */
const PAUSE_MS = 600;

const MODIFIERS = ["Shift", "Control", "Alt", "AltGraph", "Meta", "CapsLock"];

/** The last press of a key or a button: when it happened, however late a busy page learns of it, and what it was for. */
const lastPress = { time: 0, wasTyping: false, isBeingHandled: false };

/** Whether a question that is asked now comes while the user types a text, and not as the answer to a key or a click. */
export const comesUnasked = (): boolean => lastPress.wasTyping && !lastPress.isBeingHandled;

/**
 * Whether the first keys of what the user is typing were lost, for instance because the terminal was not ready yet. The
 * rest must then be dropped up to the next pause, because the end of a command may be a different command.
 */
let isBeginningLost = false;
export const hasLostBeginning = (): boolean => isBeginningLost;
export const loseTyped = (): void => {
  isBeginningLost = true;
};

/** What follows goes to another terminal. If the user is in the middle of a line, the rest of it is dropped. */
export const breakOffTyping = (): void => {
  isBeginningLost ||= comesUnasked() && performance.now() - lastPress.time < PAUSE_MS;
};

/** While another terminal is about to take the keyboard, and with it the rest of what is typed now. */
let isKeyboardMoving = false;
export const setKeyboardMoving = (isMoving: boolean): void => {
  isKeyboardMoving = isMoving;
};

const dialogs = new WeakMap<Element, UnaskedDialog>();

/** Follows what the user presses, before anything else in the page does. The function returned ends it. */
export function followPresses(): () => void {
  const follow = (event: KeyboardEvent | MouseEvent) => {
    const key = event instanceof KeyboardEvent ? event : undefined;
    if (key && MODIFIERS.includes(key.key)) return;
    const isTypedOn = key !== undefined && isTyped(key) && key.timeStamp - lastPress.time < PAUSE_MS;
    if (!key) isKeyboardMoving = false;
    const isLost = isKeyboardMoving || (key?.target === document.body && isLetter(key));
    // What was typed just before the page began to listen is lost too.
    isBeginningLost = isLost || (isTypedOn && (isBeginningLost || lastPress.time === 0));
    Object.assign(lastPress, {
      time: event.timeStamp,
      wasTyping: key !== undefined && isTyped(key) && isInText(key),
      isBeingHandled: true,
    });
    // Everything that the press causes directly runs before this timer.
    setTimeout(() => {
      lastPress.isBeingHandled = false;
    });
    const overlay = topDialogOverlay();
    if (overlay) dialogs.get(overlay)?.handle(event);
  };
  let pressedOverlay: HTMLElement | null = null;
  const press = (event: MouseEvent) => {
    if (event.detail === 1) pressedOverlay = topDialogOverlay();
    follow(event);
  };
  // The second half of a double click is not meant for the dialog that the first half has brought up.
  const click = (event: MouseEvent) => {
    if (event.detail > 1 && topDialogOverlay() !== pressedOverlay) keepFromPage(event);
  };
  const leave = (event: Event) => {
    if (event.target === window) isKeyboardMoving = false;
  };
  const listeners = new AbortController();
  const options = { capture: true, signal: listeners.signal };
  window.addEventListener("blur", leave, options);
  window.addEventListener("keydown", follow, options);
  window.addEventListener("mousedown", press, options);
  window.addEventListener("click", click, options);
  return () => listeners.abort();
}

/**
 * Leaves the focus and the keys where they are until the user pauses; from then on the dialog behaves like any other.
 */
export function awaitAttention(overlay: HTMLElement): void {
  if (!dialogs.has(overlay)) dialogs.set(overlay, new UnaskedDialog(overlay));
}

class UnaskedDialog {
  readonly #overlay: HTMLElement;
  #seenAt = Number.POSITIVE_INFINITY;
  #hasUserTurnedToIt = false;
  #lastTypedAt = Number.NEGATIVE_INFINITY;

  constructor(overlay: HTMLElement) {
    this.#overlay = overlay;
    const dialog = dialogOf(overlay);
    if (dialog) dialog.inert = true;
    // The pause counts only from the frame that shows the dialog, which a busy page draws late.
    requestAnimationFrame(() => this.#awaitPause(performance.now()));
  }

  #awaitPause(shownAt: number): void {
    const now = performance.now();
    const remaining = Math.max(shownAt, lastPress.time) + PAUSE_MS - now;
    if (remaining > 0) {
      setTimeout(() => this.#awaitPause(shownAt), remaining);
      return;
    }
    this.#seenAt = now;
    const dialog = dialogOf(this.#overlay);
    if (dialog) dialog.inert = false;
    this.#overlay.removeAttribute("data-unseen");
  }

  /**
   * The first key only moves the focus to the dialog's answer. Letters were meant for the text that has just lost the
   * focus, and so were keys that follow them without a pause: none of these press a button.
   */
  handle(event: KeyboardEvent | MouseEvent): void {
    const isLate = event.timeStamp < this.#seenAt;
    if (!isLate && (event instanceof MouseEvent || isInText(event))) {
      this.#hasUserTurnedToIt = true;
      return;
    }
    const isInFlow = isLate || event.timeStamp - this.#lastTypedAt < PAUSE_MS;
    if (this.#hasUserTurnedToIt && !isInFlow && !(event instanceof KeyboardEvent && isLetter(event))) return;
    keepFromPage(event);
    this.#hasUserTurnedToIt = !isInFlow && event instanceof KeyboardEvent && !isTyped(event);
    if (this.#hasUserTurnedToIt) {
      focusAnswer(this.#overlay);
    } else {
      this.#lastTypedAt = event.timeStamp;
      dialogOf(this.#overlay)?.focus();
    }
  }
}

function keepFromPage(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

const isTyped = ({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean =>
  !ctrlKey && !altKey && !metaKey && /^(.|Enter|Backspace|Delete|Arrow.*)$/u.test(key);

const isLetter = (event: KeyboardEvent): boolean => /^[^ ]$/u.test(event.key) && isTyped(event);

function isInText(event: Event): boolean {
  const target = event.composedPath()[0];
  return target instanceof Element && target.matches("input, textarea, [contenteditable], [contenteditable] *");
}
