const TICK_MS = 10_000;
/** A timer that fires later than this shows that the computer slept. A busy thread delays timers by less. */
const SLEEP_THRESHOLD_MS = 20_000;

/** Calls back each time after the computer has slept. The function returned ends it. */
export function onWake(wake: () => void): () => void {
  let lastTick = Date.now();
  const timer = setInterval(() => {
    const passedMs = Date.now() - lastTick;
    lastTick += passedMs;
    if (passedMs > TICK_MS + SLEEP_THRESHOLD_MS) wake();
  }, TICK_MS);
  return () => clearInterval(timer);
}
