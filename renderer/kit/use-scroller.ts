import { type RefObject, useCallback, useLayoutEffect, useState } from "react";
import { flushSync } from "react-dom";
import { shallow } from "zustand/shallow";

export interface Viewport {
  width: number;
  /** Includes the horizontal scroll bar, which can come and go with the rows that are drawn for this height. */
  height: number;
  /** Without that scroll bar. */
  clientHeight: number;
  scrollOffset: number;
}

/** The visible part of an element that scrolls a windowed list. While it is hidden, the last measures stay. */
export function useScroller(element: RefObject<HTMLElement | null>) {
  const [viewport, setViewport] = useState<Viewport>({ width: 0, height: 0, clientHeight: 0, scrollOffset: 0 });

  const measure = useCallback(() => {
    if (!element.current?.clientHeight) return;
    const { clientWidth: width, offsetHeight: height, clientHeight, scrollTop: scrollOffset } = element.current;
    const viewport = { width, height, clientHeight, scrollOffset };
    setViewport((last) => (shallow(last, viewport) ? last : viewport));
  }, [element]);

  useLayoutEffect(() => {
    const scroller = element.current;
    if (!scroller) return;
    // The browser reports scrolling once a frame, before it paints: rows drawn at once leave no blank.
    const drawRows = () => flushSync(measure);
    const observer = new ResizeObserver(measure);
    observer.observe(scroller);
    scroller.addEventListener("scroll", drawRows, { passive: true });
    measure();
    return () => {
      observer.disconnect();
      scroller.removeEventListener("scroll", drawRows);
    };
  }, [element, measure]);

  const scrollTo = useCallback(
    (offset: number) => {
      if (element.current) element.current.scrollTop = offset;
      measure();
    },
    [element, measure],
  );

  /** Scrolls by the least movement that shows the stretch from `top` to `bottom`. */
  const reveal = useCallback(
    (top: number, bottom: number) => {
      const { scrollTop = 0, clientHeight = 0 } = element.current ?? {};
      scrollTo(Math.min(top, Math.max(scrollTop, bottom - clientHeight)));
    },
    [element, scrollTo],
  );

  return { viewport, scrollTo, reveal };
}
