/*
 * Draws a start and a stop button and moves the focus between them when a run begins or ends.
 * Without that, keyboard users would be left on a disabled button.
 */
import { useEffect, useRef } from "react";
import { Button } from "../../kit/button.tsx";
import { useText } from "../../texts/index.ts";

interface RunButtonsProps {
  startLabel: string;
  canStart: boolean;
  isRunning: boolean;
  onStart(): void;
  onStop(): void;
}

export function RunButtons({ startLabel, canStart, isRunning, onStart, onStop }: RunButtonsProps) {
  const t = useText();
  const [start, stop] = [useRef<HTMLButtonElement>(null), useRef<HTMLButtonElement>(null)];
  // Holds the state that was last handled, so the first render does not take the focus.
  const wasRunning = useRef(isRunning);
  // One of the two is always disabled, so the focus goes to the other.
  useEffect(() => {
    if (wasRunning.current === isRunning) return;
    wasRunning.current = isRunning;
    // At the end of a run, a focus that the user has put elsewhere stays there.
    const isFocusLeaving = [stop.current, document.body, null].includes(document.activeElement as HTMLElement | null);
    if (isRunning) stop.current?.focus();
    else if (isFocusLeaving) start.current?.focus();
  }, [isRunning, start, stop]);
  return (
    <>
      <Button ref={start} variant="primary" disabled={isRunning || !canStart} onClick={onStart}>
        {startLabel}
      </Button>
      <Button ref={stop} variant="secondary" disabled={!isRunning} onClick={onStop}>
        {t("pingMonitor.stop")}
      </Button>
    </>
  );
}
