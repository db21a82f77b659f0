import { type RefObject, useLayoutEffect, useRef } from "react";

const TAB_STOP = '[data-path][tabindex="0"]';

/** Focuses the one item of a list or tree that the Tab key would reach. */
export function focusTabStop(container: HTMLElement | null): void {
  container?.querySelector<HTMLElement>(TAB_STOP)?.focus({ preventScroll: true });
}

/**
 * A focused row goes when it is scrolled away, renamed or deleted, or its directory is left. The keyboard then goes on
 * at the tab stop; the container holds the focus while there is none, or while rows are still arriving.
 */
export function useKeptFocus(element: RefObject<HTMLElement | null>, isLoading = false): void {
  // Asked while drawing, because afterwards nothing tells where the focus was.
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
