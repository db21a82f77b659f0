import type { KeyboardEvent, MouseEvent, RefObject } from "react";
import { useText } from "../../texts/index.ts";

/** In pixels, as everything here. */
export interface DialogSize {
  width: number;
  height: number;
}

const PREFERRED_WIDTH = 720;
const MIN_SIZE: DialogSize = { width: 620, height: 300 };
/** What a dialog leaves free of the window, on both sides together. */
const MARGIN = 40;
const STEP = 10;
const LARGE_STEP = 50;

export const startSize = (): DialogSize => ({
  width: Math.min(PREFERRED_WIDTH, window.innerWidth - MARGIN),
  height: Math.round(window.innerHeight * 0.75),
});

/** A dialog too large for its window is the lesser evil than one too small to use. */
const clamp = ({ width, height }: DialogSize): DialogSize => ({
  width: Math.max(MIN_SIZE.width, Math.min(width, window.innerWidth - MARGIN)),
  height: Math.max(MIN_SIZE.height, Math.min(height, window.innerHeight - MARGIN)),
});

function keepInWindow({ style }: HTMLElement, left: number, top: number, { width, height }: DialogSize): void {
  style.left = `${Math.max(0, Math.min(left, window.innerWidth - MARGIN / 2 - width))}px`;
  style.top = `${Math.max(0, Math.min(top, window.innerHeight - MARGIN / 2 - height))}px`;
}

interface ResizeHandleProps {
  dialog: RefObject<HTMLElement | null>;
  size: DialogSize;
  onResize(size: DialogSize): void;
}

/** The corner of a dialog that resizes it, with the pointer or the arrow keys. */
export function ResizeHandle({ dialog, size, onResize }: ResizeHandleProps) {
  const t = useText();
  const { width, height } = size;

  const resizeByPointer = (press: MouseEvent) => {
    press.preventDefault();
    press.stopPropagation();
    const element = dialog.current;
    if (!element) return;
    // A centred dialog would grow to both sides, away from the pointer.
    const { left, top } = element.getBoundingClientRect();
    Object.assign(element.style, { position: "fixed", margin: "0" });

    const listening = new AbortController();
    const move = (event: globalThis.MouseEvent) => {
      const resized = clamp({
        width: width + event.clientX - press.clientX,
        height: height + event.clientY - press.clientY,
      });
      keepInWindow(element, left, top, resized);
      onResize(resized);
    };
    document.addEventListener("mousemove", move, { signal: listening.signal });
    document.addEventListener("mouseup", () => listening.abort(), { signal: listening.signal });
  };

  const resizeByKey = (event: KeyboardEvent) => {
    const step = event.shiftKey ? LARGE_STEP : STEP;
    const change = {
      ArrowLeft: { width: width - step, height },
      ArrowRight: { width: width + step, height },
      ArrowUp: { width, height: height - step },
      ArrowDown: { width, height: height + step },
    }[event.key];
    if (!change) return;
    event.preventDefault();
    const resized = clamp(change);
    // A dialog that was dragged has a fixed place, and must stay inside the window as it grows.
    const element = dialog.current;
    if (element?.style.position === "fixed") {
      const { left, top } = element.getBoundingClientRect();
      keepInWindow(element, left, top, resized);
    }
    onResize(resized);
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: a line can't be dragged
    <div
      role="separator"
      tabIndex={0}
      className="connection-manager__resize"
      aria-label={t("connectionManager.resizeAria")}
      aria-orientation="horizontal"
      aria-valuemin={MIN_SIZE.width}
      aria-valuemax={Math.max(MIN_SIZE.width, window.innerWidth - MARGIN)}
      aria-valuenow={width}
      aria-valuetext={`${width} x ${height}`}
      onMouseDown={resizeByPointer}
      onKeyDown={resizeByKey}
    />
  );
}
