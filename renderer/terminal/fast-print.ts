import type { Terminal } from "@xterm/xterm";
import { widgetInternals } from "./widget-internals.ts";

/** A cell is three words: its character and width, its foreground, its background. */
const WORDS_PER_CELL = 3;
const WIDTH_OF_ONE = 1 << 22;
/** In the background: the cell has attributes beyond its three words, such as a link. */
const HAS_EXTENDED_ATTRIBUTES = 1 << 28;

/**
 * The widget asks of every character how wide it is, whether it joins the one before and whether it wraps, which is a
 * third of its work in a flood. Here ASCII text that fits into the row goes straight into its cells. Its last character
 * is left to the widget, which thereby sees to what has to be drawn and to what may join it.
 */
export function speedUpPrinting(terminal: Terminal): void {
  const handler = widgetInternals(terminal)._inputHandler;
  const print = handler.print.bind(handler);
  handler.print = (codePoints, start, end) => {
    const buffer = handler._activeBuffer;
    const line = buffer.lines.get(buffer.ybase + buffer.y);
    const { fg, bg } = handler._curAttrData;
    const isSpecial =
      handler._charsetService.charset ||
      handler._coreService.modes.insertMode ||
      bg & HAS_EXTENDED_ATTRIBUTES ||
      (buffer.x > 0 && line.getWidth(buffer.x - 1) === 2);
    if (isSpecial) return print(codePoints, start, end);

    const cells = line._data;
    const fitsUntil = Math.min(end, start + handler._bufferService.cols - buffer.x);
    let index = start;
    for (let word = buffer.x * WORDS_PER_CELL; index < fitsUntil; index++) {
      const codePoint = codePoints[index] as number;
      if (codePoint < 0x20 || codePoint > 0x7e) break;
      cells[word++] = codePoint | WIDTH_OF_ONE;
      cells[word++] = fg;
      cells[word++] = bg;
    }
    const last = Math.max(start, index - 1);
    buffer.x += last - start;
    print(codePoints, last, end);
  };
}
