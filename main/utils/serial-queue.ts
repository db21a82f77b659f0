/** Runs tasks one after another in the order in which they were handed in; a failed one does not hold up the next. */
export class SerialQueue {
  #last: Promise<unknown> = Promise.resolve();

  run<Result>(task: () => Promise<Result> | Result): Promise<Result> {
    const result = this.#last.then(task);
    this.#last = result.catch(() => undefined); // The caller of the failed task gets its failure.
    return result;
  }
}

/** One queue for each key, kept only while it has something to do. */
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
