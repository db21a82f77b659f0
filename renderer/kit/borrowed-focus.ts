import { type RefObject, useLayoutEffect } from "react";

/** Lets the user type over the text of a field. */
export function focusText(field: HTMLInputElement): void {
  field.focus();
  field.select();
}

/**
 * Lends the focus to what has it only while it is shown, such as a menu or the field for a name. When that goes, the
 * focus returns to where it was before, unless it has moved on elsewhere. `take` gives the focus to something in the
 * element; an element without it gets the focus later, if at all.
 */
export function useBorrowedFocus<Shown extends HTMLElement>(
  element: RefObject<Shown | null>,
  take?: (shown: Shown) => void,
): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: it takes the focus only once
  useLayoutEffect(() => {
    const lender = document.activeElement as HTMLElement | null;
    if (element.current) take?.(element.current);
    return () => {
      const focused = document.activeElement;
      const isLeft = focused === document.body || element.current?.contains(focused);
      if (isLeft && lender?.isConnected) lender.focus({ preventScroll: true });
    };
  }, []);
}
