import { type RefObject, useEffect } from "react";

/** The part of the way to the pointer that the layers go in a frame. */
const EASING = 0.12;
const STOP_DISTANCE = 0.002;

/**
 * Gives a block the place of the pointer over it as `--pointer-x` and `--pointer-y`, from -1 to 1 and 0 without one.
 */
export function useParallax(element: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const block = element.current;
    if (!block) return;
    const shown = { x: 0, y: 0 };
    const target = { x: 0, y: 0 };
    let frame: number | undefined;

    const move = () => {
      shown.x += (target.x - shown.x) * EASING;
      shown.y += (target.y - shown.y) * EASING;
      block.style.setProperty("--pointer-x", shown.x.toFixed(3));
      block.style.setProperty("--pointer-y", shown.y.toFixed(3));
      const distance = Math.max(Math.abs(target.x - shown.x), Math.abs(target.y - shown.y));
      frame = distance > STOP_DISTANCE ? requestAnimationFrame(move) : undefined;
    };
    const moveTo = (x: number, y: number) => {
      Object.assign(target, { x, y });
      frame ??= requestAnimationFrame(move);
    };
    const follow = ({ clientX, clientY }: PointerEvent) => {
      const { left, top, width, height } = block.getBoundingClientRect();
      moveTo(((clientX - left) / width - 0.5) * 2, ((clientY - top) / height - 0.5) * 2);
    };
    const rest = () => moveTo(0, 0);

    block.addEventListener("pointermove", follow);
    block.addEventListener("pointerleave", rest);
    return () => {
      block.removeEventListener("pointermove", follow);
      block.removeEventListener("pointerleave", rest);
      if (frame !== undefined) cancelAnimationFrame(frame);
    };
  }, [element]);
}
