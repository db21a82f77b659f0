import type { Terminal } from "@xterm/xterm";
import { isTakenByShortcut } from "./terminal-input.ts";

/** How long a text that the terminal has sent itself keeps the same text from being sent again. */
const SAME_INPUT_WINDOW_MS = 200;
/** The key code that browsers give to keys which an input method takes. */
const IME_KEY_CODE = 229;

/** Tells text that only reached the terminal's text area from text that the terminal has already sent. */
export class ImeInputDeduper {
  readonly #windowMs: number;
  #sent: { text: string; time: number }[] = [];

  constructor(windowMs = SAME_INPUT_WINDOW_MS) {
    this.#windowMs = windowMs;
  }

  markHandled(text: string): void {
    this.#forgetOld();
    if (text) this.#sent.push({ text, time: Date.now() });
  }

  /** Each text that was sent answers for one that arrives. */
  shouldSendFallback(text: string): boolean {
    this.#forgetOld();
    const index = this.#sent.findIndex((sent) => sent.text === text);
    if (index >= 0) this.#sent.splice(index, 1);
    return index < 0;
  }

  #forgetOld(): void {
    const oldest = Date.now() - this.#windowMs;
    this.#sent = this.#sent.filter(({ time }) => time >= oldest);
  }
}

/**
 * Sends text that reaches an open terminal's text area without becoming input by itself: from dictation, or an input
 * method that skips the events of a composition. What the terminal puts into the area on its own, such as selected
 * text, is never sent.
 */
export function installImeFallback(terminal: Terminal, deduper: ImeInputDeduper, send: (text: string) => void): void {
  const area = terminal.textarea;
  if (!area) return;
  let isComposing = false;
  let hasJustComposed = false;
  let emptying: ReturnType<typeof setTimeout> | undefined;
  /** The area's text as an input event left it. */
  let typedText = "";

  function empty(): void {
    if (area) area.value = "";
    typedText = "";
  }

  function sendOnce(text: string): void {
    if (deduper.shouldSendFallback(text)) send(text);
  }

  area.addEventListener("compositionstart", () => {
    isComposing = true;
    hasJustComposed = false;
    clearTimeout(emptying); // Some input methods begin the next composition at once; the area is theirs then.
  });
  area.addEventListener("compositionend", () => {
    isComposing = false;
    hasJustComposed = true;
    // The terminal reads the composed text in a task of its own, which is queued before this one.
    emptying = setTimeout(() => {
      hasJustComposed = false;
      empty();
    });
  });
  area.addEventListener("input", (event) => {
    const { data, isComposing: isPartOfComposition } = event as InputEvent;
    typedText = area.value;
    const text = data ?? area.value;
    if (!text || isComposing || hasJustComposed || isPartOfComposition) return;
    sendOnce(text);
    empty();
  });

  terminal.attachCustomKeyEventHandler((event) => {
    if (isTakenByShortcut(event)) return false;
    const { type, key, keyCode } = event;
    if (type !== "keydown" || isComposing || hasJustComposed || !area.value) return true;
    if (key === "Enter" && typedText === area.value) sendOnce(typedText);
    // The terminal compares the area before and after a key of an input method, and takes less text for a deletion.
    if (key === "Enter" || keyCode === IME_KEY_CODE) empty();
    return true;
  });
}
