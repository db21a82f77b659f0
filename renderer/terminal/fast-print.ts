import type { Terminal } from "@xterm/xterm";

interface BufferLine {
  getWidth(column: number): number;
  setCellFromCodepoint(column: number, codePoint: number, width: number, attributes: object): void;
}

/** The widget has no public way to write into its cells. */
interface WidgetInternals {
  _inputHandler: {
    print(codePoints: Uint32Array, start: number, end: number): void;
    _curAttrData: object;
    _activeBuffer: { x: number; y: number; ybase: number; lines: { get(row: number): BufferLine } };
    _bufferService: { cols: number };
    _charsetService: { charset?: object };
    _coreService: { modes: { insertMode: boolean } };
  };
}

const isPrintableAscii = (codePoint = 0): boolean => codePoint >= 0x20 && codePoint < 0x7f;

/**
 * The widget asks of every character how wide it is, whether it joins the one before and whether it wraps, which is a
 * third of its work in a flood. Here ASCII text that fits into the row goes straight into its cells. Its last character
 * is left to the widget, which thereby sees to all the rest: what has to be drawn, links, and what may join it.
 */
export function speedUpPrinting(terminal: Terminal): void {
  const handler = (terminal as unknown as { _core: WidgetInternals })._core._inputHandler;
  const print = handler.print.bind(handler);
  handler.print = (codePoints, start, end) => {
    const buffer = handler._activeBuffer;
    const line = buffer.lines.get(buffer.ybase + buffer.y);
    const splitsWideCharacter = buffer.x > 0 && line.getWidth(buffer.x - 1) === 2;
    const isPlain = !handler._charsetService.charset && !handler._coreService.modes.insertMode && !splitsWideCharacter;
    let next = start;
    if (isPlain && isPrintableAscii(codePoints[start])) {
      const last = Math.min(end, start + handler._bufferService.cols - buffer.x) - 1;
      const attributes = handler._curAttrData;
      let column = buffer.x;
      for (; next < last && isPrintableAscii(codePoints[next + 1]); next++) {
        line.setCellFromCodepoint(column++, codePoints[next] as number, 1, attributes);
      }
      buffer.x = column;
    }
    print(codePoints, next, end);
  };
}
