import type { Terminal } from "@xterm/xterm";
import { setVisibleInterval } from "../kit/visible-interval.ts";

const HALF_BLINK_MS = 500;

/**
 * Makes the terminal's cursor blink while it rests. The terminal's own animation, which the style sheet turns off,
 * would have the page styled again in every frame, all day long. The function returned leaves a steady cursor.
 */
export function blinkCursor(terminal: Terminal): () => void {
  let isHidden = false;
  let movedAt = 0;

  function setHidden(hidden: boolean): void {
    if (hidden !== isHidden) terminal.element?.classList.toggle("has-hidden-cursor", hidden);
    isHidden = hidden;
  }

  terminal.options.cursorBlink = true;
  const moves = terminal.onCursorMove(() => {
    movedAt = performance.now();
    setHidden(false);
  });
  const stopBlinking = setVisibleInterval(() => {
    const hasFocus = terminal.element?.classList.contains("focus") === true;
    setHidden(hasFocus && !isHidden && performance.now() - movedAt >= HALF_BLINK_MS);
  }, HALF_BLINK_MS);
  return () => {
    stopBlinking();
    moves.dispose();
    setHidden(false);
    terminal.options.cursorBlink = false;
  };
}
