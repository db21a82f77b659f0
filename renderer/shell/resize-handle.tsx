import type { KeyboardEvent, PointerEvent } from "react";
import { useRafThrottle } from "../kit/use-raf-throttle.ts";

interface ResizeHandleProps {
  /** Which way the line between the panes runs. */
  orientation: "vertical" | "horizontal";
  label: string;
  value: number;
  min: number;
  max: number;
  /** The pointer's place in the window while the handle is held. */
  onDrag(x: number, y: number): void;
  /** A step by an arrow key, in pixels, towards a larger pane when positive. */
  onStep(change: number): void;
}

const KEYS = {
  vertical: { ArrowLeft: -1, ArrowRight: 1 },
  horizontal: { ArrowUp: 1, ArrowDown: -1 },
};

/** The line between two panes, moved by the pointer or the arrow keys. */
export function ResizeHandle({ orientation, label, value, min, max, onDrag, onStep }: ResizeHandleProps) {
  const drag = useRafThrottle(onDrag);

  function step(event: KeyboardEvent): void {
    const direction = (KEYS[orientation] as Record<string, number>)[event.key];
    if (!direction) return;
    event.preventDefault();
    onStep(direction * (event.shiftKey ? 50 : 10));
  }

  function follow(event: PointerEvent): void {
    if (event.currentTarget.hasPointerCapture(event.pointerId)) drag(event.clientX, event.clientY);
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a line that can be moved is no plain rule
    <div
      className={`resize-handle resize-handle--${orientation}`}
      role="separator"
      tabIndex={0}
      aria-label={label}
      aria-orientation={orientation}
      aria-valuemin={min}
      aria-valuemax={max}
      aria-valuenow={value}
      onKeyDown={step}
      onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
      onPointerMove={follow}
    />
  );
}
