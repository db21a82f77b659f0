import { type RefObject, useCallback, useLayoutEffect, useState } from "react";
import { flushSync } from "react-dom";

export interface Viewport {
  width: number;
  height: number;
  scrollOffset: number;
}

/** The visible part of an element that scrolls a windowed list. While it is hidden, the last measures stay. */
export function useScroller(element: RefObject<HTMLElement | null>) {
  const [viewport, setViewport] = useState<Viewport>({ width: 0, height: 0, scrollOffset: 0 });

  const measure = useCallback(() => {
    if (!element.current?.clientHeight) return;
    const { clientWidth: width, clientHeight: height, scrollTop: scrollOffset } = element.current;
    setViewport((last) =>
      last.width === width && last.height === height && last.scrollOffset === scrollOffset
        ? last
        : { width, height, scrollOffset },
    );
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
