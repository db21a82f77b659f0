import { useEffect, useState } from "react";

/** On only once `visible` has stayed on for a while, so that a short wait shows no sign of waiting. */
export function useDelayedVisibility(visible: boolean, delayMs = 160): boolean {
  const [hasWaited, setWaited] = useState(false);
  useEffect(() => {
    if (!visible) return;
    const timer = setTimeout(() => setWaited(true), delayMs);
    return () => {
      clearTimeout(timer);
      setWaited(false);
    };
  }, [visible, delayMs]);
  return visible && hasWaited;
}
