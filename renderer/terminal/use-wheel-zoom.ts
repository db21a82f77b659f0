import { type RefObject, useEffect } from "react";
import { useAppStore } from "../state/app-store.ts";

/** How far the wheel turns for one step. */
const WHEEL_STEP = 50;

/** With Ctrl, the wheel over the element changes the size of every terminal's text. */
export function useWheelZoom(element: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const area = element.current;
    let turned = 0;
    let frame = 0;

    function zoom(): void {
      frame = 0;
      const { zoomIn, zoomOut } = useAppStore.getState();
      for (; turned <= -WHEEL_STEP; turned += WHEEL_STEP) zoomIn();
      for (; turned >= WHEEL_STEP; turned -= WHEEL_STEP) zoomOut();
    }

    function handleWheel(event: WheelEvent): void {
      if (!event.ctrlKey) return;
      event.preventDefault();
      event.stopPropagation();
      turned += event.deltaY;
      frame ||= requestAnimationFrame(zoom);
    }

    area?.addEventListener("wheel", handleWheel, { capture: true, passive: false });
    return () => {
      area?.removeEventListener("wheel", handleWheel, { capture: true });
      cancelAnimationFrame(frame);
    };
  }, [element]);
}
