import { useEffect, useState } from "react";

/** How long a question stands before it takes an answer, in milliseconds. */
const SETTLING_TIME_MS = 500;

/**
 * Whether the user can have seen a question that came up by itself. Until then a press or a key is meant for what was
 * there before, and answers nothing.
 */
export function useSettled(): boolean {
  const [isSettled, setSettled] = useState(false);
  useEffect(() => {
    const timer = setTimeout(setSettled, SETTLING_TIME_MS, true);
    return () => clearTimeout(timer);
  }, []);
  return isSettled;
}
