import type { Terminal } from "@xterm/xterm";
import { type OpenWidgetInternals, openWidgetInternals, type WidgetWidthCache } from "./widget-internals.ts";

/** Between two frames during a flood of output, which nobody can read line by line. */
const FLOOD_FRAME_MS = 100;
/** Frames of binary output are costly. At most this share of the time goes into them, so that its end comes soon. */
const MAX_DRAWING_SHARE = 0.2;
const MAX_PAUSE_MS = 2000;

/** Spares an open terminal needless drawing, which in a flood of output takes longer than the output itself. */
export function reduceRendering(terminal: Terminal, isFlooded: () => boolean): void {
  const internals = openWidgetInternals(terminal);
  measureWithoutLayout(Object.getPrototypeOf(internals._renderService._renderer.value._widthCache));
  skipEmptySelectionRendering(internals);
  throttleFloodRendering(internals, isFlooded);
  coalesceScrollEvents(internals, () => terminal.refresh(0, terminal.rows - 1));
}

/** The widget measures so many letters at a time, in whole pixels. */
const MEASURED_LENGTH = 32;
let isMeasuringWithoutLayout = false;

/**
 * The widget has the page laid out for each letter that it has not drawn before, which in binary output is nearly every
 * one. A canvas gives the same widths without that.
 */
function measureWithoutLayout(widthCache: WidgetWidthCache): void {
  const canvas = document.createElement("canvas").getContext("2d");
  if (isMeasuringWithoutLayout || !canvas) return;
  isMeasuringWithoutLayout = true;
  widthCache._measure = function (letter, variant) {
    const weight = variant & 1 ? this._weightBold : this._weight;
    canvas.lang = document.documentElement.lang;
    canvas.font = `${variant & 2 ? "italic" : "normal"} ${weight} ${this._fontSize}px ${this._font}`;
    canvas.fontKerning = "none";
    return Math.round(canvas.measureText(letter.repeat(MEASURED_LENGTH)).width) / MEASURED_LENGTH;
  };
}

/**
 * For every line that scrolls, the widget moves its scroll bar and marks the scrolled rows for drawing. Here it does so
 * for the first and the last line of a write. All rows are drawn then: the scrolling range may have changed between.
 */
function coalesceScrollEvents(
  { _bufferService: buffers, _inputHandler: handler }: OpenWidgetInternals,
  redraw: () => void,
): void {
  const fire = buffers._onScroll.fire.bind(buffers._onScroll);
  const parse = handler.parse.bind(handler);
  let isParsing = false;
  let scrollCount = 0;
  buffers._onScroll.fire = (topRow) => {
    if (!isParsing || ++scrollCount === 1) fire(topRow);
  };
  handler.parse = (data, promiseResult) => {
    isParsing = true;
    scrollCount = 0;
    try {
      return parse(data, promiseResult);
    } finally {
      isParsing = false;
      if (scrollCount > 1) {
        fire(buffers.buffer.ydisp);
        redraw();
      }
    }
  };
}

/**
 * Whenever text scrolls, the widget draws every row again in case the selection has moved, even without a selection and
 * in hidden terminals.
 */
function skipEmptySelectionRendering({ _renderService: service }: OpenWidgetInternals): void {
  const draw = service.handleSelectionChanged.bind(service);
  let wasSelected = false;
  service.handleSelectionChanged = (start, end, isColumnSelection) => {
    const isSelected = Boolean(start && end);
    if (isSelected) draw(start, end, isColumnSelection);
    // The end of a selection is passed on as an empty one. Otherwise the widget would draw the old selection again when
    // its size changes.
    else if (wasSelected) draw([0, 0], [0, 0], false);
    wasSelected = isSelected;
  };
}

/** Gives the widget a window of its own whose animation frames come less often while output waits. */
function throttleFloodRendering(internals: OpenWidgetInternals, isFlooded: () => boolean): void {
  const waiting = new Map<number, FrameRequestCallback>();
  let lastId = 0;
  let drawnAt = 0;
  let pauseMs = FLOOD_FRAME_MS;
  let isScheduled = false;

  function draw(time: number): void {
    isScheduled = false;
    drawnAt = performance.now();
    const callbacks = [...waiting.values()];
    waiting.clear();
    for (const callback of callbacks) callback(time);
    // The browser's own layout and painting run before the next task, so they are part of the time measured.
    void scheduler.postTask(
      () => {
        const frameMs = performance.now() - drawnAt;
        pauseMs = Math.min(Math.max(FLOOD_FRAME_MS, frameMs / MAX_DRAWING_SHARE), MAX_PAUSE_MS);
      },
      { priority: "user-blocking" },
    );
  }

  const frames = {
    requestAnimationFrame(callback: FrameRequestCallback): number {
      waiting.set(++lastId, callback);
      if (isScheduled) return lastId;
      isScheduled = true;
      const pause = isFlooded() ? drawnAt + pauseMs - performance.now() : 0;
      if (pause > 0) setTimeout(() => requestAnimationFrame(draw), pause);
      else requestAnimationFrame(draw);
      return lastId;
    },
    cancelAnimationFrame: (id: number): void => void waiting.delete(id),
  };
  const throttledWindow = new Proxy(window, {
    get(_target, name) {
      const value = Reflect.get(name in frames ? frames : window, name);
      return typeof value === "function" ? value.bind(window) : value;
    },
  });
  Object.defineProperty(internals._coreBrowserService, "window", { get: () => throttledWindow });

  // The widget moves its text area along with the cursor. Moving it only with the next frame saves a layout of the page
  // for every write.
  const moveTextArea = internals._syncTextArea.bind(internals);
  let isMoving = false;
  internals._syncTextArea = () => {
    if (isMoving) return;
    isMoving = true;
    frames.requestAnimationFrame(() => {
      isMoving = false;
      // The terminal may have been closed since. It has no renderer then.
      if (internals._renderService._renderer.value) moveTextArea();
    });
  };
}

const PROBE_LENGTH = 200;

/**
 * The widget rounds the width of its letters to a 64th of a pixel, so that a wide row becomes up to half a letter too
 * long. This measures the letters more exactly and corrects the space between them.
 */
export function alignColumns(terminal: Terminal): void {
  const { _pausedResizeTask: resizeTask, _renderer: renderer } = openWidgetInternals(terminal)._renderService;
  // A terminal that was hidden until now resizes its rows with a delay. This does it now.
  resizeTask.flush();
  const rows = terminal.element?.querySelector(".xterm-rows");
  const firstRow = rows?.firstElementChild;
  if (!rows || !firstRow) return; // the graphics adapter draws, letter by letter
  // After a change of size the widget would still use the letter spacing that it calculated for the old columns.
  renderer.value._setDefaultSpacing();
  terminal.refresh(0, terminal.rows - 1);
  const probe = document.createElement("span");
  probe.className = "letter-probe";
  probe.textContent = "W".repeat(PROBE_LENGTH);
  rows.append(probe);
  const letterWidth = probe.getBoundingClientRect().width / PROBE_LENGTH;
  probe.remove();
  const columnWidth = firstRow.getBoundingClientRect().width / terminal.cols;
  terminal.element?.style.setProperty("--letter-spacing", `${columnWidth - letterWidth}px`);
}
