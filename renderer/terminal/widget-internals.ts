import type { Terminal } from "@xterm/xterm";
import { logFailure } from "../state/page-log.ts";

/** Every use of what the terminal widget keeps private. No type check covers these: a test does, after an upgrade. */
export interface WidgetInternals {
  buffer: { lines: { get(row: number): WidgetLine } };
  registerCsiHandler(id: { final: string }, handler: (sequence: { params: Int32Array }) => boolean): void;
  coreService: { isCursorHidden: boolean; triggerDataEvent(text: string, isUserInput?: boolean): void };
  coreMouseService: { activeEncoding: string };
  _bufferService: {
    buffer: { ydisp: number };
    /** Whether new output leaves the view where it is. */
    isUserScrolling: boolean;
    _onScroll: { fire(topRow: number): void };
    /** Adds a line at the bottom. */
    scroll(eraseAttributes: unknown, isWrapped?: boolean): void;
  };
  _inputHandler: {
    parse(data: unknown, promiseResult?: boolean): unknown;
    print(codePoints: Uint32Array, start: number, end: number): void;
    _curAttrData: { fg: number; bg: number };
    _activeBuffer: { x: number; y: number; ybase: number; lines: { get(row: number): WidgetLine } };
    _bufferService: { cols: number };
    _charsetService: { charset?: object };
    _coreService: { modes: { insertMode: boolean } };
  };
}

/** What there is once the terminal is open. */
export interface OpenWidgetInternals extends WidgetInternals {
  _coreBrowserService: { window: Window };
  _renderService: {
    handleSelectionChanged(start: Cell | undefined, end: Cell | undefined, isColumnSelection: boolean): void;
    _pausedResizeTask: { flush(): void };
    /** Of the page's own text, until the graphics adapter draws. */
    _renderer: { value: { _widthCache: WidgetWidthCache; _setDefaultSpacing(): void } };
  };
  _syncTextArea(): void;
}

/** The widths of letters. All of them share their methods. */
export interface WidgetWidthCache {
  _font: string;
  _fontSize: number;
  _weight: string | number;
  _weightBold: string | number;
  /** The variant is a sum: 1 for bold, 2 for italic letters. */
  _measure(letter: string, variant: number): number;
}

export interface WidgetLine {
  /** Three words for each cell: its character and width, its foreground, its background. */
  _data: Uint32Array;
  length: number;
  getWidth(column: number): number;
  /** `fill` is what new cells hold. */
  resize(columns: number, fill?: unknown): boolean;
  getString(column: number): string;
  addCodepointToCell(column: number, codePoint: number, width: number): void;
}

type Cell = [column: number, row: number];

const USED_MEMBERS = [
  ["buffer", "lines", "get"],
  ["registerCsiHandler"],
  ["coreService", "isCursorHidden"],
  ["coreService", "triggerDataEvent"],
  ["coreMouseService", "activeEncoding"],
  ["_bufferService", "buffer", "ydisp"],
  ["_bufferService", "isUserScrolling"],
  ["_bufferService", "_onScroll", "fire"],
  ["_bufferService", "scroll"],
  ["_inputHandler", "parse"],
  ["_inputHandler", "print"],
  ["_inputHandler", "_curAttrData", "fg"],
  ["_inputHandler", "_activeBuffer", "ybase"],
  ["_inputHandler", "_bufferService", "cols"],
  ["_inputHandler", "_charsetService"],
  ["_inputHandler", "_coreService", "modes", "insertMode"],
  ["_coreBrowserService", "window"],
  ["_renderService", "handleSelectionChanged"],
  ["_renderService", "_pausedResizeTask", "flush"],
  ["_renderService", "_renderer", "value", "_setDefaultSpacing"],
  ...["_font", "_fontSize", "_weight", "_weightBold", "_measure"].map((name) => [
    "_renderService",
    "_renderer",
    "value",
    "_widthCache",
    name,
  ]),
  ["_syncTextArea"],
];
const USED_LINE_MEMBERS = ["_data", "length", "getWidth", "resize", "getString", "addCodepointToCell"];

export function widgetInternals(terminal: Terminal): WidgetInternals {
  return (terminal as unknown as { _core: WidgetInternals })._core;
}

export function openWidgetInternals(terminal: Terminal): OpenWidgetInternals {
  return (terminal as unknown as { _core: OpenWidgetInternals })._core;
}

/** Names in the log what an open terminal lacks of all this. */
export function checkWidgetInternals(terminal: Terminal): void {
  const internals = openWidgetInternals(terminal);
  const hasMember = (owner: unknown, names: string[]) => {
    let value = owner;
    for (const name of names) {
      if (Object(value) !== value || !(name in (value as object))) return false;
      value = (value as Record<string, unknown>)[name];
    }
    return true;
  };
  const missing = [
    ...USED_MEMBERS.filter((names) => !hasMember(internals, names)).map((names) => names.join(".")),
    ...USED_LINE_MEMBERS.filter((name) => !hasMember(internals.buffer.lines.get(0), [name])),
  ];
  if (missing.length > 0) logFailure("terminal", new Error(`The terminal widget lacks ${missing.join(", ")}`));
}
