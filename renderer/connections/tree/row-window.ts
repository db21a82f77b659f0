import { type RefObject, useLayoutEffect, useState } from "react";
import { getVirtualRange } from "../../kit/virtual-list.ts";

/** Rows drawn beyond either edge, so that scrolling and the Tab key find them there. */
const SPARE_ROWS = 12;

export interface RowWindow {
  first: number;
  /** The row after the last one. */
  end: number;
}

/**
 * Which rows of a long list have to be drawn. The list lies in the element that scrolls it, and its rows are as high as
 * `--row-menu`. What another query finds is shown from its beginning.
 */
export function useRowWindow(list: RefObject<HTMLElement | null>, searchQuery: string): RowWindow {
  const [shown, setShown] = useState<RowWindow>({ first: 0, end: 0 });
  useLayoutEffect(() => {
    if (searchQuery) list.current?.parentElement?.scrollTo(0, 0);
  }, [list, searchQuery]);
  useLayoutEffect(() => {
    const rows = list.current;
    const scroller = rows?.parentElement;
    if (!rows || !scroller) return;
    const measure = () => {
      const rowHeight = Number.parseFloat(getComputedStyle(rows).getPropertyValue("--row-menu"));
      const scrolledOut = scroller.getBoundingClientRect().top - rows.getBoundingClientRect().top;
      // In steps, so that the list is not drawn again for every single row that comes into view.
      const stepSize = rowHeight * SPARE_ROWS;
      const offset = Math.floor(scrolledOut / stepSize) * stepSize;
      const viewportSize = scroller.clientHeight + stepSize;
      const range = getVirtualRange(Number.POSITIVE_INFINITY, rowHeight, viewportSize, offset, SPARE_ROWS);
      const { startIndex: first, endIndex: end } = range;
      setShown((current) => (current.first === first && current.end === end ? current : { first, end }));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(scroller);
    scroller.addEventListener("scroll", measure, { passive: true });
    return () => {
      observer.disconnect();
      scroller.removeEventListener("scroll", measure);
    };
  }, [list]);
  return shown;
}
