import { flushSync } from "react-dom";

const TICK_MS = 500;

const intervals = new Set<{ callback(): void; ticks: number }>();
let timer: ReturnType<typeof setInterval> | undefined;
let tickCount = 0;

/**
 * For what changes on the screen by itself, at a multiple of half a second. All of it shares one timer, and so its
 * frames. That rests while the window is minimised, and calls back at once afterwards. The function returned ends it.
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
    timer ??= setInterval(() => tick(tickCount + 1), TICK_MS);
  } else {
    clearInterval(timer);
    timer = undefined;
  }
}

function tick(count: number): void {
  tickCount = count;
  flushSync(() => {
    for (const { callback, ticks } of [...intervals]) if (count % ticks === 0) callback();
  });
}

document.addEventListener("visibilitychange", () => {
  adjustTimer();
  if (!document.hidden) tick(0);
});
