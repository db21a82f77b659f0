export interface SectionMergeStats {
  /** Records or values that the merge adds or applies. */
  added: number;
  /** Imported records that are equal to local ones. */
  skipped: number;
  /** Local records that the merge repairs. */
  updated?: number;
}

export interface SectionMerge<Result> {
  result: Result;
  stats: SectionMergeStats;
}

/** Maps the id of each imported record to that of the local or new record which takes its place. */
export type IdMap = ReadonlyMap<string, string>;

export type ListMerge<Item> = SectionMerge<Item[]> & { idMap: IdMap };

/**
 * Merges a list record by record. The local records stay in their order, and what is added follows them. An imported
 * record matches the last local one with its key, or one that was added before it.
 */
export function mergeByKey<Item extends { id: string }>(local: Item[], keyOf: (item: Item) => string) {
  const result = [...local];
  const places = new Map(local.map((item, place) => [keyOf(item), place]));
  const stats: SectionMergeStats = { added: 0, skipped: 0 };
  const idMap = new Map<string, string>();

  /** Adds what `create` makes, unless there is a match; returns the place of that match. */
  function offer(imported: Item, create: () => Item): number | undefined {
    const place = places.get(keyOf(imported));
    const match = place === undefined ? undefined : result[place];
    const record = match ?? create();
    if (!match) places.set(keyOf(imported), result.push(record) - 1);
    stats[match ? "skipped" : "added"]++;
    idMap.set(imported.id, record.id);
    return place;
  }

  return { merge: { result, stats, idMap }, offer };
}
