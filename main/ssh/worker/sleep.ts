const TICK_MS = 10_000;
/** A timer that fires later than this shows that the computer slept. A busy thread causes shorter delays. */
const SLEEP_THRESHOLD_MS = 20_000;

/** Calls `wake` each time that the computer has slept, until the returned function is called. */
export function onWake(wake: () => void): () => void {
  let lastTick = Date.now();
  const timer = setInterval(() => {
    const passedMs = Date.now() - lastTick;
    lastTick += passedMs;
    if (passedMs > TICK_MS + SLEEP_THRESHOLD_MS) wake();
  }, TICK_MS);
  return () => clearInterval(timer);
}
