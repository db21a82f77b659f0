import { useEffect, useState } from "react";

/** How long a question is shown before it accepts an answer, in milliseconds. */
const INPUT_DELAY_MS = 500;

/**
 * Whether the user can have seen a question that came up by itself. Until then a press or a key is meant for what was
 * there before, and answers nothing.
 */
export function useInputDelay(): boolean {
  const [acceptsInput, setAcceptsInput] = useState(false);
  useEffect(() => {
    const timer = setTimeout(setAcceptsInput, INPUT_DELAY_MS, true);
    return () => clearTimeout(timer);
  }, []);
  return acceptsInput;
}
