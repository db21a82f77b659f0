export interface BatchResult<Item> {
  succeeded: Item[];
  failed: { item: Item; error: unknown }[];
}

/** Runs the action on one item after another. A failure holds up none of the others, and never rejects. */
export async function runBatchAction<Item>(
  items: Iterable<Item>,
  action: (item: Item) => Promise<unknown>,
): Promise<BatchResult<Item>> {
  const result: BatchResult<Item> = { succeeded: [], failed: [] };
  for (const item of items) {
    try {
      await action(item);
      result.succeeded.push(item);
    } catch (error) {
      result.failed.push({ item, error });
    }
  }
  return result;
}
