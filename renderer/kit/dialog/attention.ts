import { hasCommandKey, isInText, isLetter, isModifier } from "../typed-keys.ts";
import { dialogOf, focusAnswer, topDialogOverlay } from "./focus.ts";

/**
 * A dialog can come up by itself, while the user types somewhere else. Such an "unasked" dialog is drawn at once, but
 * keys go where they went until the user pauses. From then on it answers like any other, except that no answer has the
 * focus at first: Enter, Space or an arrow key shows it there, and letters keep the dialog waiting for another pause.
 */

/** So long a pause in typing means that the user has seen what has changed meanwhile. */
const PAUSE_MS = 600;
/** Two clicks that are closer together are one double click: nobody reads a question in between. */
const DOUBLE_CLICK_MS = 300;

/**
 * The last press of a key or a button: when it happened, however late a busy page learns of it, and what it was for.
 */
const lastPress = {
  time: 0,
  wasTyping: false,
  /** Whether it was a character of a text, which never leads to a question. */
  wasCharacter: false,
  isBeingHandled: false,
  overlay: null as HTMLElement | null,
};
/** The last key that was not meant for an unasked dialog. */
let lastTypedAt = Number.NEGATIVE_INFINITY;

/**
 * Whether a question that is asked now comes while the user types a text, and not as the answer to a key or a click.
 */
export const comesUnasked = (): boolean => lastPress.wasTyping && (lastPress.wasCharacter || !lastPress.isBeingHandled);

/**
 * Whether the first keys of what the user is typing were lost, for instance because the terminal was not ready yet. The
 * rest must then be dropped up to the next pause, because the end of a command may be a different command.
 */
let isBeginningLost = false;
export const hasLostBeginning = (): boolean => isBeginningLost;
export const loseTyped = (): void => {
  isBeginningLost = true;
};

/** What follows goes to another terminal. Unless the user has just chosen it, the rest of the line is dropped. */
export const breakOffTyping = (): void => {
  const { time, wasTyping, isBeingHandled } = lastPress;
  const isChosen = isBeingHandled && !wasTyping;
  isBeginningLost = !isChosen && (isBeginningLost || (wasTyping && performance.now() - time < PAUSE_MS));
};

/** While another terminal is about to take the keyboard, and with it the rest of what is typed now. */
let isKeyboardMoving = false;
export const setKeyboardMoving = (isMoving: boolean): void => {
  isKeyboardMoving = isMoving;
};

/** Follows what the user presses, before anything else in the page does. The function returned ends it. */
export function followPresses(): () => void {
  const follow = (event: KeyboardEvent | MouseEvent, overlay = topDialogOverlay()) => {
    const key = event instanceof KeyboardEvent ? event : undefined;
    if (key && isModifier(key)) return;
    if (!key) isKeyboardMoving = false;
    const isLost = isKeyboardMoving || (key?.target === document.body && isLetter(key));
    const isTypedOn = key !== undefined && key.timeStamp - lastPress.time < PAUSE_MS;
    // What was typed just before the page began to listen is lost too.
    isBeginningLost = isLost || (isTypedOn && (isBeginningLost || lastPress.time === 0));
    const wasTyping = key !== undefined && !hasCommandKey(key) && isInText(key);
    const wasCharacter = wasTyping && (isLetter(key) || key.key === " ");
    Object.assign(lastPress, { time: event.timeStamp, wasTyping, wasCharacter, isBeingHandled: true, overlay });
    // Everything that the press causes directly runs before this timer.
    setTimeout(() => {
      lastPress.isBeingHandled = false;
    });
    if (!key) return;
    // Tab would choose a button, which the next space would press.
    if (isKeyboardMoving && key.key === "Tab" && !isInText(key)) keepFromPage(key);
    if (overlay?.matches("[data-unasked]")) answerUnasked(key, overlay);
    // Whoever presses Escape wants to be rid of the dialog that has just come up.
    else if (key.key !== "Escape") lastTypedAt = key.timeStamp;
  };
  let isStray = false;
  const press = (event: MouseEvent) => {
    const overlay = topDialogOverlay();
    const isDoubleClick = event.detail > 1 && event.timeStamp - lastPress.time < DOUBLE_CLICK_MS;
    const isTooEarly = overlay !== null && event.timeStamp < (openedAt.get(overlay) ?? 0);
    // The second half of a double click is not meant for the dialog that the first half has brought up.
    isStray = isTooEarly || (isDoubleClick && overlay !== lastPress.overlay);
    follow(event, isStray ? lastPress.overlay : overlay);
    if (isStray) keepFromPage(event);
  };
  const click = (event: MouseEvent) => {
    if (isStray && event.detail > 0) keepFromPage(event);
  };
  const leave = (event: Event) => {
    if (event.target === window) isKeyboardMoving = false;
  };
  const listeners = new AbortController();
  const options = { capture: true, signal: listeners.signal };
  window.addEventListener("blur", leave, options);
  window.addEventListener("keydown", (event) => follow(event), options);
  window.addEventListener("mousedown", press, options);
  window.addEventListener("click", click, options);
  return () => listeners.abort();
}

/** When each unasked dialog began to take presses. */
const openedAt = new WeakMap<Element, number>();

/** Leaves the focus and the keys where they are until the user pauses. */
export function awaitAttention(overlay: HTMLElement): void {
  if (openedAt.has(overlay)) return;
  const dialog = dialogOf(overlay);
  const open = (isOpen: boolean) => {
    openedAt.set(overlay, isOpen ? performance.now() : Number.POSITIVE_INFINITY);
    if (dialog) dialog.inert = !isOpen;
    if (isOpen) overlay.removeAttribute("data-unseen");
  };
  const now = performance.now();
  // Whoever has just answered another question is looking here. Only his next keys may still be meant for that one.
  const isNext = lastPress.overlay?.isConnected === false && now - lastPress.time < PAUSE_MS;
  if (isNext) lastTypedAt = now;
  open(isNext);
  const awaitPause = (shownAt: number) => {
    const remaining = Math.max(shownAt, lastTypedAt) + PAUSE_MS - performance.now();
    if (remaining > 0) setTimeout(awaitPause, remaining, shownAt);
    else open(true);
  };
  // The pause counts only from the frame that shows the dialog, which a busy page draws late.
  if (!isNext) requestAnimationFrame(() => awaitPause(performance.now()));
}

function answerUnasked(key: KeyboardEvent, overlay: HTMLElement): void {
  const focused = document.activeElement;
  const isOnControl = overlay.contains(focused) && focused !== dialogOf(overlay);
  if (isOnControl && isInText(key)) return;
  if (isLetter(key)) lastTypedAt = key.timeStamp;
  if (key.timeStamp < Math.max(lastTypedAt + PAUSE_MS, openedAt.get(overlay) ?? 0)) {
    isBeginningLost = true;
    keepFromPage(key);
  } else if (!isOnControl && /^(Enter| |Arrow.*)$/.test(key.key)) {
    keepFromPage(key);
    focusAnswer(overlay);
  }
}

function keepFromPage(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
