import type { Session } from "../browser/connection.ts";

const PROBE_INTERVAL_MS = 2500;
/** Intervals are counted instead of comparing times. Otherwise a page would seem to hang when the computer wakes up. */
const MAX_MISSED_PROBES = 4;

/**
 * Reports when a page has not answered for ten seconds, and when it answers again. The browser does not detect that
 * itself for pages with a debugger attached, as ours have: even the window's close button would wait for ever.
 */
export class HangDetector {
  readonly #page: Session;
  readonly #onChange: (isHung: boolean) => void;
  #timer: NodeJS.Timeout | undefined;
  #probe: { missed: number } | undefined;

  constructor(page: Session, onChange: (isHung: boolean) => void) {
    this.#page = page;
    this.#onChange = onChange;
  }

  get isHung(): boolean {
    return (this.#probe?.missed ?? 0) >= MAX_MISSED_PROBES;
  }

  start(): void {
    this.stop();
    this.#timer = setInterval(() => this.#tick(), PROBE_INTERVAL_MS).unref();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#settle();
  }

  #tick(): void {
    if (this.#probe) {
      if (++this.#probe.missed === MAX_MISSED_PROBES) this.#onChange(true);
      return;
    }
    const probe = { missed: 0 };
    this.#probe = probe;
    const settle = () => this.#probe === probe && this.#settle();
    this.#page.send("Runtime.evaluate", { expression: "0" }).then(settle, settle);
  }

  #settle(): void {
    const wasHung = this.isHung;
    this.#probe = undefined;
    if (wasHung) this.#onChange(false);
  }
}
