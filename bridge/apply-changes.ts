import { isRecord, isSame, type JsonRecord } from "./json.ts";

/**
 * Brings what a page changed in its copy into what is stored by now. `before` is the copy as the page got it, `after`
 * as the page gives it back. Whatever the page left alone stays as it is stored, even if others have changed it since.
 * Records are compared field by field, lists by the ids of their records. A record of a list that one side removed and
 * the other changed stays as the others left it.
 */
export function applyChanges(before: unknown, after: unknown, stored: unknown): unknown {
  if (isSame(before, after)) return stored;
  if (isSame(before, stored)) return after;
  if (isRecord(before) && isRecord(after) && isRecord(stored)) return applyToRecord(before, after, stored);
  const lists = [before, after, stored].map(asList);
  if (lists.every((list) => list !== undefined)) return applyToList(...(lists as [unknown[], unknown[], unknown[]]));
  return after;
}

/** A list that is missing is an empty one: the first bookmark of a connection makes its list. */
const asList = (value: unknown) => (value === undefined ? [] : Array.isArray(value) ? value : undefined);

function applyToRecord(before: JsonRecord, after: JsonRecord, stored: JsonRecord): JsonRecord {
  const fields = Object.keys({ ...stored, ...after }).map(
    (key) => [key, applyChanges(before[key], after[key], stored[key])] as const,
  );
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined));
}

function applyToList(before: unknown[], after: unknown[], stored: unknown[]): unknown[] {
  const [old, own, others] = [before, after, stored].map(byIdentity);
  // Items that cannot be told apart can only be replaced together.
  if (!old || !own || !others || areEditsUnclear(old, own, others)) return after;

  const items = new Map<string, unknown>();
  for (const [key, item] of own) {
    if (others.has(key)) items.set(key, applyChanges(old.get(key), item, others.get(key)));
    else if (!old.has(key)) items.set(key, item);
  }
  for (const [key, item] of others) {
    if (!own.has(key) && !(old.has(key) && isSame(old.get(key), item))) items.set(key, item);
  }

  const isReordered = !isSame(keysIn(own, old), keysIn(old, own));
  const [leading, following] = isReordered ? [own, others] : [others, own];
  return inOrder([...leading.keys()], [...following.keys()]).flatMap((key) => (items.has(key) ? [items.get(key)] : []));
}

/** The items by their ids, those without an id by their whole value; nothing when two would have the same key. */
function byIdentity(list: unknown[]): Map<string, unknown> | undefined {
  const items = new Map(
    list.map((item) => [isRecord(item) && typeof item.id === "string" ? item.id : JSON.stringify(item), item]),
  );
  return items.size === list.length ? items : undefined;
}

/** A record without an id that both sides have edited looks like one that both removed, with a new one from each. */
function areEditsUnclear(old: Map<string, unknown>, own: Map<string, unknown>, others: Map<string, unknown>): boolean {
  const isMissing = ([key, item]: [string, unknown]) =>
    isRecord(item) && typeof item.id !== "string" && !own.has(key) && !others.has(key);
  const hasNewItem = (list: Map<string, unknown>) => [...list.keys()].some((key) => !old.has(key));
  return [...old].some(isMissing) && hasNewItem(own) && hasNewItem(others);
}

const keysIn = (items: Map<string, unknown>, others: Map<string, unknown>): string[] =>
  [...items.keys()].filter((key) => others.has(key));

/** The leading keys in their order; each key that only `following` has comes after the one it followed there. */
function inOrder(leading: string[], following: string[]): string[] {
  const keys = [...leading];
  const known = new Set(leading);
  for (const [index, key] of following.entries()) {
    if (known.has(key)) continue;
    const previous = following[index - 1];
    keys.splice(previous === undefined ? 0 : keys.indexOf(previous) + 1, 0, key);
    known.add(key);
  }
  return keys;
}
