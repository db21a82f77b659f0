import type { z } from "zod";
import { applyChanges } from "../../bridge/apply-changes.ts";

/**
 * The value to store when a page saves `after`. Without a `before`, the copy that the page got, it replaces what is
 * stored. Should two changes that are sound by themselves break the rules together, the page's whole value wins.
 */
export function mergeSaved<Value>(schema: z.ZodType, before: Value | undefined, after: Value, stored: unknown): Value {
  if (before === undefined) return after;
  const merged = applyChanges(before, after, stored);
  return schema.safeParse(merged).success ? (merged as Value) : after;
}

/** `mergeSaved` for a list of records. Of two with the same id the later one counts, in the place of the earlier. */
export function mergeSavedList<Item extends { id: string }>(
  schema: z.ZodType,
  before: Item[] | undefined,
  after: Item[],
  stored: Item[],
): Item[] {
  const own = new Map(after.map((item) => [item.id, item]));
  if (before === undefined) return [...own.values()];
  const merged = applyChanges(before, [...own.values()], stored) as Item[];
  return merged.map((item) => (schema.safeParse(item).success ? item : (own.get(item.id) ?? item)));
}
