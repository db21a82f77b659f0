import type { TopProcess } from "../../bridge/records/monitoring.ts";

const PROCESS_VISIBLE_INTERVAL_MS = 1000;

/** Lets a session's process list change at most once a second; of those that come sooner, the newest follows. */
export class ProcessListThrottle {
  readonly #onDelayedList: (list: TopProcess[]) => void;
  #visible: TopProcess[] = [];
  #pending: TopProcess[] | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(onDelayedList: (list: TopProcess[]) => void) {
    this.#onDelayedList = onDelayedList;
  }

  /** Returns the list to show now. An empty list changes nothing. */
  offer(list: TopProcess[]): TopProcess[] {
    if (list.length === 0) return this.#visible;
    if (this.#timer === undefined) this.#publish(list);
    else this.#pending = list;
    return this.#visible;
  }

  cancel(): void {
    clearTimeout(this.#timer);
  }

  #publish(list: TopProcess[]): void {
    this.#visible = list;
    this.#pending = undefined;
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      if (!this.#pending) return;
      this.#publish(this.#pending);
      this.#onDelayedList(this.#visible);
    }, PROCESS_VISIBLE_INTERVAL_MS);
  }
}
