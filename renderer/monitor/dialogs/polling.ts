export interface Polling {
  /** Brings the next poll forward, unless one is in flight. */
  pollNow(): void;
  stop(): void;
}

/**
 * Polls at once, and again `pauseMs()` after each poll has ended, so that polls never overlap. A poll handles its own
 * failures, and drops its reply once the signal is aborted. A minimised window asks the server nothing.
 */
export function startPolling(poll: (signal: AbortSignal) => Promise<void>, pauseMs: () => number): Polling {
  const controller = new AbortController();
  const { signal } = controller;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isInFlight = false;

  async function run(): Promise<void> {
    if (isInFlight || signal.aborted) return;
    clearTimeout(timer);
    isInFlight = true;
    if (!document.hidden) await poll(signal);
    isInFlight = false;
    if (!signal.aborted) timer = setTimeout(run, pauseMs());
  }

  void run();
  return {
    pollNow: () => void run(),
    stop() {
      controller.abort();
      clearTimeout(timer);
    },
  };
}
