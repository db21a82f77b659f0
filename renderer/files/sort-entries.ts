import type { RemoteFileEntry } from "../../bridge/records/transfers.ts";
import { getFileTypeLabel } from "../remote-fs/file-type-labels.ts";
import { isDirectory } from "../remote-fs/tree-store.ts";
import type { Column } from "../state/file-columns.ts";
import type { Translate } from "../texts/index.ts";
import type { SortDirection } from "./panel-store.ts";

type Entries = readonly RemoteFileEntry[];
export type EntryOrder = (one: RemoteFileEntry, other: RemoteFileEntry) => number;

/** Without a locale or options the engine keeps one collator, and is three times as fast as `Intl.Collator`. */
const compareText = (one: string, other: string): number => (one === other ? 0 : one.localeCompare(other));

export const byName: EntryOrder = (one, other) => compareText(one.name, other.name);

/** Looking a text up is slow, and a directory has few types: each is looked up once. */
function byType(t: Translate): EntryOrder {
  const texts = new Map<string, string>();
  const cachedText: Translate = (key, ...values) => {
    const id = key + JSON.stringify(values);
    const text = texts.get(id) ?? t(key, ...values);
    texts.set(id, text);
    return text;
  };
  const labels = new Map<RemoteFileEntry, string>();
  const labelOf = (entry: RemoteFileEntry) => {
    let label = labels.get(entry);
    if (label === undefined) {
      label = getFileTypeLabel(entry.name, cachedText);
      labels.set(entry, label);
    }
    return label;
  };
  return (one, other) => compareText(labelOf(one), labelOf(other));
}

/** Directories come first in both directions. */
export function entryOrder(field: Column, direction: SortDirection, t: Translate): EntryOrder {
  const orders: Record<Column, EntryOrder> = {
    name: byName,
    size: (one, other) => one.size - other.size,
    type: byType(t),
    modifiedAt: (one, other) => one.modifiedAt - other.modifiedAt,
    permissions: (one, other) => compareText(one.permissions, other.permissions),
    owner: (one, other) => compareText(one.owner, other.owner),
  };
  const compare = orders[field];
  const sign = direction === "asc" ? 1 : -1;
  return (one, other) => Number(isDirectory(other)) - Number(isDirectory(one)) || sign * compare(one, other);
}

/**
 * A stable sort that remembers its results. Of a list that has only grown since the last call, as a listing does while
 * it arrives, only the new entries are sorted.
 */
export function createSorter(order: EntryOrder): (entries: Entries) => Entries {
  const results = new WeakMap<Entries, Entries>();
  let last: Entries = [];
  return (entries) => {
    let sorted = results.get(entries);
    if (!sorted) {
      const known = last.every((entry, index) => entry === entries[index]) ? last : [];
      sorted = merge(results.get(known) ?? [], entries.slice(known.length).sort(order), order);
      results.set(entries, sorted);
    }
    last = entries;
    return sorted;
  };
}

/** Merges two sorted lists. Equal entries of the earlier list come first. The places are found by galloping search. */
function merge(earlier: Entries, later: Entries, order: EntryOrder): Entries {
  const merged: RemoteFileEntry[] = [];
  const staysBefore = (index: number, entry: RemoteFileEntry) => {
    const other = earlier[index];
    return other !== undefined && order(other, entry) <= 0;
  };
  let taken = 0;
  const takeUpTo = (end: number) => {
    for (; taken < end; taken++) merged.push(earlier[taken] as RemoteFileEntry);
  };
  for (const entry of later) {
    let end = taken;
    let step = 1;
    for (; staysBefore(end + step - 1, entry); step *= 2) end += step;
    for (step >>= 1; step > 0; step >>= 1) if (staysBefore(end + step - 1, entry)) end += step;
    takeUpTo(end);
    merged.push(entry);
  }
  takeUpTo(earlier.length);
  return merged;
}
