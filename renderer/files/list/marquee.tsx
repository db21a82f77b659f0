import { type RefObject, useEffect, useEffectEvent, useState } from "react";
import { useRafThrottle } from "../../kit/use-raf-throttle.ts";
import { getSortedFiles } from "../shown-files.ts";
import { setSelection } from "./selection.ts";

const DRAG_THRESHOLD_PX = 3;
const CONTROLS = "input, textarea, button, select, a, hr";

interface Point {
  x: number;
  y: number;
}

interface Layout {
  /** The first entry that is drawn. It begins a row. */
  startIndex: number;
  columnCount: number;
  rowHeight: number;
}

/** A rectangle that the user draws in the list area to select the entries it touches. */
export function Marquee({ area, layout }: { area: RefObject<HTMLElement | null>; layout: Layout }) {
  const [box, setBox] = useState<DOMRect | null>(null);
  const drawBox = useRafThrottle(setBox);
  const selectWithin = useEffectEvent((element: HTMLElement, drawn: DOMRect) => {
    const paths = pathsWithin(element, drawn, layout);
    if (paths.length > 0) setSelection(paths);
  });

  useEffect(() => {
    const element = area.current;
    if (!element) return;
    const lifetime = new AbortController();
    const { signal } = lifetime;
    const select = (drawn: DOMRect) => selectWithin(element, drawn);
    element.addEventListener("mousedown", (press) => handleMarqueeMouseDown(press, element, drawBox, select, signal), {
      signal,
    });
    return () => lifetime.abort();
  }, [area, drawBox]);

  return (
    box && <div className="file-marquee" style={{ left: box.x, top: box.y, width: box.width, height: box.height }} />
  );
}

function handleMarqueeMouseDown(
  press: MouseEvent,
  area: HTMLElement,
  drawBox: (box: DOMRect | null) => void,
  select: (box: DOMRect) => void,
  lifetime: AbortSignal,
): void {
  const target = press.target as Element;
  const isOnScrollbar = target === area && (press.offsetX >= area.clientWidth || press.offsetY >= area.clientHeight);
  if (press.button !== 0 || isOnScrollbar || target.closest(CONTROLS)) return;

  const drag = new AbortController();
  const signal = AbortSignal.any([drag.signal, lifetime]);
  const start = inContent(area, press);
  let hasStarted = false;

  const move = (pointer: MouseEvent) => {
    hasStarted ||= Math.max(Math.abs(pointer.x - press.x), Math.abs(pointer.y - press.y)) > DRAG_THRESHOLD_PX;
    if (hasStarted) drawBox(between(start, inContent(area, pointer)));
  };
  const release = (pointer: MouseEvent) => {
    drag.abort();
    if (hasStarted) {
      ignoreClickOfRelease();
      drawBox(null);
      select(between(start, inContent(area, pointer)));
    } else if (!target.closest("[data-path], thead")) {
      setSelection([]);
    }
  };
  window.addEventListener("mousemove", move, { signal });
  window.addEventListener("mouseup", release, { signal });
}

/** The click follows its release within the same task, if at all. */
function ignoreClickOfRelease(): void {
  const listening = new AbortController();
  const { signal } = listening;
  window.addEventListener("click", (click) => click.stopPropagation(), { capture: true, once: true, signal });
  window.addEventListener("mousedown", () => listening.abort(), { capture: true, signal });
  setTimeout(() => listening.abort());
}

/** Converts a point of the window to one of the area's content, and keeps it inside: the box would stretch the area. */
function inContent(area: HTMLElement, { x, y }: Point): Point {
  const { left, top } = area.getBoundingClientRect();
  return {
    x: Math.min(area.scrollWidth, x - left + area.scrollLeft),
    y: Math.min(area.scrollHeight, y - top + area.scrollTop),
  };
}

const between = (one: Point, other: Point): DOMRect =>
  new DOMRect(Math.min(one.x, other.x), Math.min(one.y, other.y), Math.abs(one.x - other.x), Math.abs(one.y - other.y));

/**
 * Entries that have been scrolled away are not in the page. All rows are alike, so their places are worked out from one.
 */
function pathsWithin(area: HTMLElement, box: DOMRect, { startIndex, columnCount, rowHeight }: Layout): string[] {
  const row = [...area.querySelectorAll("[data-path]")].slice(0, columnCount).map((item) => {
    const { x, y, width, height } = item.getBoundingClientRect();
    const start = inContent(area, { x, y });
    return new DOMRect(start.x, start.y, width, height);
  });
  return getSortedFiles().flatMap(({ path }, index) => {
    const item = row[index % columnCount];
    if (!item || item.right <= box.left || item.left >= box.right) return [];
    const shift = (Math.floor(index / columnCount) - startIndex / columnCount) * rowHeight;
    return item.bottom + shift > box.top && item.top + shift < box.bottom ? path : [];
  });
}
