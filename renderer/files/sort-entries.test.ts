/*
 * Checks that the sorter, which reuses earlier results, gives what one plain stable sort would,
 * and that the reuse saves work. The second test compares it with `toSorted` under the same order;
 * the third counts calls of the order instead of measuring time.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { remoteEntry } from "../../tests/support/remote-listings.ts";
import { COLUMNS } from "../state/file-columns.ts";
import { t } from "../texts/index.ts";
import { createSorter, entryOrder } from "./sort-entries.ts";

/**
 * The few distinct sizes and owners make many ties, which show whether the sort is stable. Each
 * eleventh entry is a directory.
 */
const entries = Array.from({ length: 3000 }, (_, index) => {
  const name = `${(index * 7919) % 1000}.${["js", "TXT", "日志"][index % 3]}`;
  return remoteEntry(index % 11 === 0 ? `/${name}/` : `/${name}`, { size: index % 13, owner: `user${index % 5}` });
});

test("directories come first in both directions", () => {
  const listing = [remoteEntry("/a", { size: 1 }), remoteEntry("/d/"), remoteEntry("/b", { size: 9 })];
  const sorted = createSorter(entryOrder("size", "desc", t))(listing);
  assert.equal(sorted.map(({ name }) => name).join(), "d,b,a");
});

test("a listing that arrives in pieces ends in the order of one stable sort, whatever the column", () => {
  for (const column of COLUMNS) {
    for (const direction of ["asc", "desc"] as const) {
      const order = entryOrder(column, direction, t);
      const sort = createSorter(order);
      // The first five lists grow from the same start, so each call merges into the previous
      // result. `entries.slice(1)` differs at index 0, which forces a full sort.
      for (const listing of [...[1, 250, 251, 2000, 3000].map((end) => entries.slice(0, end)), entries.slice(1)]) {
        const expected = listing.toSorted(order);
        const sorted = sort(listing);
        assert.ok(
          sorted.length === expected.length && sorted.every((entry, index) => entry === expected[index]),
          column,
        );
      }
    }
  }
});

test("an entry added to a long listing is not sorted with all the others again", () => {
  let comparisons = 0;
  const order = entryOrder("name", "asc", t);
  const sort = createSorter((one, other) => {
    comparisons += 1;
    return order(one, other);
  });
  sort(entries);
  comparisons = 0;
  // The spread makes a new array, so no result is stored for it, but its first 3000 entries are
  // the same objects and count as known. Placing one entry by galloping takes at most 22
  // comparisons here.
  sort([...entries, remoteEntry("/new")]);
  assert.ok(comparisons < 50, `${comparisons} comparisons`);
});
