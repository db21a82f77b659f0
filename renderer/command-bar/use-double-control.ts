import { type RefObject, useEffect } from "react";
import { topDialogOverlay } from "../kit/dialog/focus.ts";
import { moveUnlessTypedOn, noteDoubleControl } from "../kit/typing/flow.ts";

const LONGEST_GAP_MS = 300;

/** Moves the focus into the field when Control is pressed twice and nothing else in between. */
export function useDoubleControl(field: RefObject<HTMLInputElement | null>): void {
  useEffect(() => {
    let pressedAt = Number.NEGATIVE_INFINITY;
    const focusField = () => {
      if (topDialogOverlay()) return;
      field.current?.focus();
      noteDoubleControl();
    };
    const handle = (event: Event) => {
      const isControl = event instanceof KeyboardEvent && event.key === "Control";
      if (isControl && event.repeat) return;
      const isSecond = isControl && event.timeStamp - pressedAt < LONGEST_GAP_MS;
      pressedAt = isControl && !isSecond ? event.timeStamp : Number.NEGATIVE_INFINITY;
      if (isSecond) moveUnlessTypedOn(focusField);
    };
    const signs = ["keydown", "pointerdown", "wheel"] as const;
    for (const sign of signs) window.addEventListener(sign, handle, { capture: true, passive: true });
    return () => {
      for (const sign of signs) window.removeEventListener(sign, handle, true);
    };
  }, [field]);
}
