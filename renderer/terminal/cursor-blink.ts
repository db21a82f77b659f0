import type { Terminal } from "@xterm/xterm";

const HALF_BLINK_MS = 500;

/**
 * Moves the standing animation of the terminal's cursor on by a timer. Left to run, it would have the page styled anew
 * in every frame, all day long. The function returned leaves a steady cursor.
 */
export function blinkCursor(terminal: Terminal): () => void {
  let isHidden = false;
  let movedAt = 0;

  function setHidden(hidden: boolean): void {
    if (hidden === isHidden) return;
    isHidden = hidden;
    terminal.element?.style.setProperty("--cursor-blink-delay", hidden ? "-0.5s" : "0s");
  }

  terminal.options.cursorBlink = true;
  const moves = terminal.onCursorMove(() => {
    movedAt = performance.now();
    setHidden(false);
  });
  const timer = setInterval(() => setHidden(!isHidden && performance.now() - movedAt >= HALF_BLINK_MS), HALF_BLINK_MS);
  return () => {
    clearInterval(timer);
    moves.dispose();
    setHidden(false);
    terminal.options.cursorBlink = false;
  };
}
