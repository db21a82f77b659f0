import { useEffect, useState } from "react";

/** How long the window goes without a key or a move of the pointer before nobody is taken to be there. */
const ALONE_AFTER_MS = 30_000;

/** Whether the user has left the window to itself, for what need not go on then. */
export function useAlone(): boolean {
  const [isAlone, setAlone] = useState(false);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const notice = () => {
      setAlone(false);
      clearTimeout(timer);
      timer = setTimeout(setAlone, ALONE_AFTER_MS, true);
    };
    notice();
    const signs = ["pointermove", "keydown", "focus"] as const;
    for (const sign of signs) window.addEventListener(sign, notice, true);
    return () => {
      clearTimeout(timer);
      for (const sign of signs) window.removeEventListener(sign, notice, true);
    };
  }, []);
  return isAlone;
}
