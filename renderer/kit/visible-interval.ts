import { flushSync } from "react-dom";

const TICK_MS = 500;

const intervals = new Set<{ callback(): void; ticks: number }>();
let timer: ReturnType<typeof setInterval> | undefined;
let startedAt = 0;
let lastTick = 0;

/**
 * Like `setInterval`, for what changes on the screen by itself, at a multiple of half a second. All callers share one
 * timer, so that their changes are drawn in the same frames. The timer stops while the window is minimised, and calls
 * back at once when the window is shown again. The function returned ends it.
 */
export function setVisibleInterval(callback: () => void, intervalMs: number): () => void {
  const interval = { callback, ticks: Math.ceil(intervalMs / TICK_MS) };
  intervals.add(interval);
  adjustTimer();
  return () => {
    intervals.delete(interval);
    adjustTimer();
  };
}

function adjustTimer(): void {
  if (intervals.size > 0 && !document.hidden) {
    if (timer !== undefined) return;
    [startedAt, lastTick] = [performance.now(), 0];
    timer = setInterval(tick, TICK_MS);
  } else {
    clearInterval(timer);
    timer = undefined;
  }
}

/** Counted by the clock, so that a timer that comes late, as after a sleep, calls back all that is overdue. */
function tick(): void {
  const [before, now] = [lastTick, Math.round((performance.now() - startedAt) / TICK_MS)];
  lastTick = now;
  flushSync(() => {
    for (const { callback, ticks } of [...intervals]) {
      if (Math.floor(now / ticks) !== Math.floor(before / ticks)) callback();
    }
  });
}

document.addEventListener("visibilitychange", () => {
  adjustTimer();
  if (!document.hidden) for (const { callback } of [...intervals]) callback();
});
