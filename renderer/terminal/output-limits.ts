import type { Terminal } from "@xterm/xterm";
import { type WidgetInternals, type WidgetLine, widgetInternals } from "./widget-internals.ts";

/**
 * The widget lets the page go on between two writes only. So much takes a moment even if it is all costly sequences.
 */
const SLICE_LENGTH = 512;
/** Each write has a price of its own, so text with nothing but colours and erased line ends goes in longer slices. */
const PLAIN_SLICE_LENGTH = 4096;
// biome-ignore lint/suspicious/noControlCharactersInRegex: escape sequences consist of them
const NOT_PLAIN = /\x1b(?!\[[\d;:]*[mK])|[\x07\x80-\x9f]/g;
/** Some sequences of two or five characters take half a millisecond. No program needs so many in one slice. */
const MAX_SEQUENCES = 64;
const DENSE_SLICE_LENGTH = 64;
/** In UTF-16 units. The longest that means something is a flag made of tags, with 14. */
const MAX_CELL_LENGTH = 16;
/** Every colour that is set has the terminal styled again, so one command may name the palette only once. */
const PALETTE_SIZE = 256;
const COLOR_COMMANDS = [
  { command: 4, maxFields: 2 * PALETTE_SIZE },
  { command: 104, maxFields: PALETTE_SIZE },
  // The text, its background and the cursor: set, and set back.
  ...[10, 11, 12, 110, 111, 112].map((command) => ({ command, maxFields: 3 })),
];
/** A program that sets all colours at once is fine; one that goes on with it has some of its commands ignored. */
const MAX_COLOR_COMMANDS = 300;
const COLOR_COMMANDS_PER_SECOND = 10;
/** The widget follows every link through the scrollback, at a cost for each line that scrolls. */
const MAX_LINKS = 10_000;
/** It keeps the address of each as well. */
const MAX_LINK_LENGTH = 8192;
const LINK_COMMAND = 8;

/** Keeps whatever a server prints from holding up the window. Output has to go through the `write` returned. */
export function limitOutput(terminal: Terminal): { write(text: string, onParsed?: () => void): void } {
  const internals = widgetInternals(terminal);
  limitCounts(terminal, internals);
  limitCombiningMarks(Object.getPrototypeOf(internals.buffer.lines.get(0)));
  // A handler that answers true keeps the sequence from the widget.
  const isColorFlood = limitRate(MAX_COLOR_COMMANDS, COLOR_COMMANDS_PER_SECOND);
  for (const { command, maxFields } of COLOR_COMMANDS) {
    terminal.parser.registerOscHandler(
      command,
      (text) => text.split(";", maxFields + 1).length > maxFields || isColorFlood(),
    );
  }
  terminal.parser.registerOscHandler(
    LINK_COMMAND,
    (text) => text !== ";" && (terminal.markers.length >= MAX_LINKS || text.length > MAX_LINK_LENGTH),
  );

  return {
    write(text, onParsed) {
      const isCheap = terminal.markers.length === 0 && text.search(NOT_PLAIN) < 0;
      const slices = isCheap ? cut(text, PLAIN_SLICE_LENGTH) : cut(text, SLICE_LENGTH).flatMap(cutIfDense);
      const last = slices.pop() ?? "";
      for (const slice of slices) terminal.write(slice);
      terminal.write(last, onParsed);
    },
  };
}

function cut(text: string, length: number): string[] {
  const slices = [];
  for (let start = 0; start < text.length; start += length) slices.push(text.slice(start, start + length));
  return slices;
}

const cutIfDense = (slice: string): string[] =>
  (slice.match(NOT_PLAIN)?.length ?? 0) > MAX_SEQUENCES ? cut(slice, DENSE_SLICE_LENGTH) : [slice];

/**
 * The function returned tells whether it is called too often: more than so many times at once, and so often after that.
 */
function limitRate(maxCount: number, perSecond: number): () => boolean {
  let count = 0;
  let countedAt = performance.now();
  return () => {
    const now = performance.now();
    count = Math.max(0, count - ((now - countedAt) / 1000) * perSecond);
    countedAt = now;
    if (count >= maxCount) return true;
    count += 1;
    return false;
  };
}

/** The widget repeats these as often as it is told to, also where that no longer changes the screen. */
function limitCounts(terminal: Terminal, internals: WidgetInternals): void {
  const limits: [finals: string, maxCount: () => number][] = [
    ["STLM", () => terminal.rows], // scroll up and down, insert and delete lines
    ["IZ", () => terminal.cols], // to the next and the previous tab stop
    ["b", () => terminal.rows * terminal.cols], // repeat the last character
  ];
  for (const [finals, maxCount] of limits) {
    for (const final of finals) {
      internals.registerCsiHandler({ final }, ({ params }) => {
        params[0] = Math.min(params[0] ?? 0, maxCount());
        return false;
      });
    }
  }
}

let areMarksLimited = false;

/** The lines of all terminals share their methods. */
function limitCombiningMarks(line: WidgetLine): void {
  if (areMarksLimited) return;
  areMarksLimited = true;
  const add = line.addCodepointToCell;
  line.addCodepointToCell = function (column, codePoint, width) {
    if (this.getString(column).length < MAX_CELL_LENGTH) add.call(this, column, codePoint, width);
  };
}
