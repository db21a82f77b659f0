import { useEffect, useState } from "react";

/** How long the window goes without a key or a move of the pointer before the user counts as idle. */
const IDLE_TIMEOUT_MS = 30_000;

/** Whether the user is idle, so that animations can pause. */
export function useIdle(): boolean {
  const [isIdle, setIdle] = useState(false);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const onActivity = () => {
      setIdle(false);
      clearTimeout(timer);
      timer = setTimeout(setIdle, IDLE_TIMEOUT_MS, true);
    };
    onActivity();
    const events = ["pointermove", "keydown", "focus"] as const;
    for (const event of events) window.addEventListener(event, onActivity, true);
    return () => {
      clearTimeout(timer);
      for (const event of events) window.removeEventListener(event, onActivity, true);
    };
  }, []);
  return isIdle;
}
