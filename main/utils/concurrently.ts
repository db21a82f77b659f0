/**
 * Runs the task for each item, in order and at most `limit` at a time. The first failure is thrown immediately, and no
 * further tasks are started; those that are running continue.
 */
export async function forEachConcurrently<Item>(
  items: readonly Item[],
  limit: number,
  task: (item: Item) => Promise<unknown>,
): Promise<void> {
  const remaining = items.values();
  let hasFailed = false;
  const work = async () => {
    for (const item of remaining) {
      if (hasFailed) return;
      try {
        await task(item);
      } catch (error) {
        hasFailed = true;
        throw error;
      }
    }
  };
  await Promise.all(Array.from({ length: Math.min(limit, items.length) }, work));
}

/** The same for tasks that change something: the first failure is thrown when those that are running have ended. */
export async function changeConcurrently<Item>(
  items: readonly Item[],
  limit: number,
  change: (item: Item) => Promise<unknown>,
): Promise<void> {
  const failures: unknown[] = [];
  await forEachConcurrently(items, limit, async (item) => {
    if (failures.length === 0) await change(item).catch((error) => failures.push(error));
  });
  if (failures.length > 0) throw failures[0];
}
