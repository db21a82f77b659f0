import { type PointerEvent, useEffect, useState } from "react";
import { useConnectionStore } from "../state/connection-store.ts";

/** How long the pointer hovers over a tab before that is shown. */
const HOVER_SWITCH_MS = 250;

export type HoverSwitch = ReturnType<typeof createHoverSwitch>;

/** Shows a tab that the pointer hovers over. The tabs of a bar share it, so that only the last one entered counts. */
export function useHoverSwitch(): HoverSwitch {
  const [hoverSwitch] = useState(createHoverSwitch);
  useEffect(() => {
    const { followPointer, cancel } = hoverSwitch;
    // No pointer events come during a drag.
    const moves = ["pointermove", "drop", "dragend"] as const;
    for (const name of moves) window.addEventListener(name, followPointer, true);
    return () => {
      for (const name of moves) window.removeEventListener(name, followPointer, true);
      cancel();
    };
  }, [hoverSwitch]);
  return hoverSwitch;
}

function createHoverSwitch() {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let place = "";
  const placeOf = ({ clientX, clientY }: { clientX: number; clientY: number }) =>
    `${Math.floor(clientX)},${Math.floor(clientY)}`;
  const cancel = () => clearTimeout(timer);

  return {
    followPointer: (event: MouseEvent) => {
      place = placeOf(event);
    },
    enter: (event: PointerEvent, tabId: string) => {
      cancel();
      // After a close or a drop, a tab slides under a pointer that has not moved. A pressed button selects or drags.
      if (event.buttons > 0 || placeOf(event) === place) return;
      timer = setTimeout(() => {
        const { tabs, setActiveTab } = useConnectionStore.getState();
        if (tabs.some(({ id }) => id === tabId)) setActiveTab(tabId);
      }, HOVER_SWITCH_MS);
    },
    cancel,
  };
}
