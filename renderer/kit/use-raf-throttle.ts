import { useEffect, useRef, useState } from "react";

/**
 * A function that carries out many calls as one a frame, with the arguments of the last. It stays the same function
 * while the component lives, and calls nothing once that has gone.
 */
export function useRafThrottle<Arguments extends unknown[]>(
  fn: (...args: Arguments) => void,
): (...args: Arguments) => void {
  const newest = useRef(fn);
  newest.current = fn;

  const [throttle] = useState(() => {
    let frame: number | undefined;
    let waiting: Arguments | undefined;
    const run = () => {
      const args = waiting;
      frame = waiting = undefined;
      if (args) newest.current(...args);
    };
    return {
      call(...args: Arguments) {
        waiting = args;
        frame ??= requestAnimationFrame(run);
      },
      cancel() {
        if (frame !== undefined) cancelAnimationFrame(frame);
        frame = waiting = undefined;
      },
    };
  });
  useEffect(() => throttle.cancel, [throttle]);
  return throttle.call;
}
