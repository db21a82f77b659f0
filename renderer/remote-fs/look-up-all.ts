/** Looked up one after another, many files would take minutes on a far server. */
const LOOKUPS_AT_ONCE = 50;

/** Gives what is found for each item, in their order. It looks up the next ones only when the caller has come to them. */
export async function* lookUpAll<Item, Found>(
  items: readonly Item[],
  lookUp: (item: Item) => Promise<Found>,
): AsyncGenerator<Found> {
  for (let start = 0; start < items.length; start += LOOKUPS_AT_ONCE) {
    yield* await Promise.all(items.slice(start, start + LOOKUPS_AT_ONCE).map(lookUp));
  }
}
