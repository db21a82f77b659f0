import { type RefObject, useLayoutEffect, useState } from "react";

/** The parent and reload buttons, the blank where a click starts typing, and the track's edge. */
const RESERVED_PX = 52 + 18 + 1;
const FOLD_BUTTON_PX = 26;

/** How many leading segments do not fit. The last one always stays. */
function countFolded(widths: readonly number[], availableWidth: number): number {
  if (widths.reduce((sum, width) => sum + width, 0) <= availableWidth) return 0;
  let used = FOLD_BUTTON_PX;
  const lastFolded = widths.findLastIndex((width) => {
    used += width;
    return used > availableWidth;
  });
  return Math.min(lastFolded + 1, widths.length - 1);
}

/** Measures the segments of a breadcrumb whenever they, or the path box around them, have changed. */
export function useFolding(track: RefObject<HTMLElement | null>, segments: readonly unknown[]): number {
  const [foldedFrom, setFoldedFrom] = useState(0);
  useLayoutEffect(() => {
    const element = track.current;
    const box = element?.parentElement;
    if (!element || !box || segments.length === 0) return;
    const measure = () => {
      element.classList.add("is-measured");
      const groups = element.querySelectorAll(".breadcrumb__segment");
      const widths = Array.from(groups, (group) => group.getBoundingClientRect().width);
      element.classList.remove("is-measured");
      setFoldedFrom(countFolded(widths, Math.max(0, box.clientWidth - RESERVED_PX)));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(box);
    // A font that arrives late changes the segments, but not the box.
    observer.observe(element);
    return () => observer.disconnect();
  }, [track, segments]);
  return Math.min(foldedFrom, segments.length - 1);
}
