import { type RefObject, useLayoutEffect, useRef } from "react";

const TAB_STOP = '[data-path][tabindex="0"]';

/** Focuses the one item of a list or tree that the Tab key would reach. */
export function focusTabStop(container: HTMLElement | null): void {
  container?.querySelector<HTMLElement>(TAB_STOP)?.focus({ preventScroll: true });
}

/**
 * A focused row is removed from the page when it is scrolled away, renamed or deleted, or when its directory is left.
 * The focus then moves to the tab stop, or to the container while there is none or rows are still arriving.
 */
export function useKeptFocus(element: RefObject<HTMLElement | null>, isLoading = false): void {
  // Read during rendering, because afterwards the focused row may already be gone.
  const hadFocus = element.current?.contains(document.activeElement) ?? false;
  const isHolding = useRef(false);
  useLayoutEffect(() => {
    const container = element.current;
    if (hadFocus && document.activeElement === document.body) {
      container?.focus({ preventScroll: true });
      isHolding.current = true;
    }
    // A menu may have given the focus back to a list whose entries had gone by then.
    const isWaiting = isLoading || !container?.querySelector(TAB_STOP);
    if (isWaiting && document.activeElement === container) isHolding.current = true;
    isHolding.current &&= document.activeElement === container;
    if (isHolding.current && !isLoading) focusTabStop(container);
  });
}
