import type { Terminal } from "@xterm/xterm";
import { IME_KEY_CODE } from "../kit/composition.ts";
import { isTakenByShortcut } from "./terminal-input.ts";
import { typedSign } from "./typed-signs.ts";

/**
 * Sends text that reaches an open terminal's text area without becoming input by itself: from dictation, or an input
 * method that skips the events of a composition. What the terminal puts into the area on its own, such as selected
 * text, is never sent.
 */
export function installImeFallback(terminal: Terminal, send: (text: string) => void): void {
  const { element, textarea: area } = terminal;
  if (!element || !area) return;
  let isComposing = false;
  /** The area's text as an input event left it, as long as the terminal has not sent it. */
  let unsentText = "";
  /** Whether the terminal has sent something itself for the event that is on its way through the page. */
  let isSent = false;

  function empty(): void {
    if (area) area.value = "";
    unsentText = "";
  }

  terminal.onData((text) => {
    isSent = true;
    if (text === unsentText) unsentText = "";
  });
  for (const type of ["keypress", "input"]) {
    // Before the terminal's own listeners.
    element.addEventListener(type, () => (isSent = false), { capture: true });
  }
  area.addEventListener("keypress", (event) => {
    // Otherwise the browser would also put the character into the text area, where it would look like text that was not
    // sent yet.
    if (isSent) event.preventDefault();
  });

  area.addEventListener("compositionstart", () => {
    isComposing = true;
  });
  area.addEventListener("compositionend", ({ data }) => {
    isComposing = false;
    // Sent at once, because the terminal would read the text area only in a later task, after keys that are already
    // waiting.
    if (data) send(data);
    empty();
  });
  area.addEventListener("input", (event) => {
    const { data, isComposing: isPartOfComposition } = event as InputEvent;
    if (!isSent) unsentText = area.value;
    const text = data ?? area.value;
    if (!text || isComposing || isPartOfComposition) return;
    if (!isSent) send(text);
    empty();
  });

  terminal.attachCustomKeyEventHandler((event) => {
    if (isTakenByShortcut(event)) return false;
    const { type, key, keyCode } = event;
    const sign = type === "keydown" ? typedSign(event) : undefined;
    if (sign !== undefined) {
      if (sign) terminal.input(sign);
      return false;
    }
    if (type !== "keydown" || isComposing || !area.value) return true;
    if (key === "Enter" && unsentText === area.value) send(unsentText);
    // The terminal compares the text before and after a key of an input method, and sends a deletion when it has become
    // shorter.
    if (key === "Enter" || keyCode === IME_KEY_CODE) empty();
    return true;
  });
}
