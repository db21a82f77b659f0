/** Runs tasks one after another, in the order in which they were added. A failed task does not stop the next one. */
export class SerialQueue {
  #last: Promise<unknown> = Promise.resolve();

  run<Result>(task: () => Promise<Result> | Result): Promise<Result> {
    const result = this.#last.then(task);
    this.#last = result.catch(() => undefined); // The task's caller handles the failure.
    return result;
  }
}

/** A separate queue for each key, which is removed when it is empty. */
export class KeyedQueues {
  readonly #queues = new Map<string, { queue: SerialQueue; tasks: number }>();

  get busyKeys(): string[] {
    return [...this.#queues.keys()];
  }

  async run<Result>(key: string, task: () => Promise<Result> | Result): Promise<Result> {
    const entry = this.#queues.get(key) ?? { queue: new SerialQueue(), tasks: 0 };
    this.#queues.set(key, entry);
    entry.tasks += 1;
    try {
      return await entry.queue.run(task);
    } finally {
      entry.tasks -= 1;
      if (entry.tasks === 0) this.#queues.delete(key);
    }
  }
}
