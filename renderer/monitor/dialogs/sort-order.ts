/**
 * Sorts rows by one field into a new array, leaving the given one untouched. Two numbers compare
 * by value, any other pair as text. Descending order flips the comparison's sign instead of
 * reversing the result.
 */
export interface SortOrder<Field extends string> {
  field: Field;
  direction: "ascending" | "descending";
}

const collator = new Intl.Collator();

/** Rows that compare equal keep their order, in either direction. */
export function sortRows<Field extends string, Row extends Record<Field, string | number>>(
  rows: readonly Row[],
  { field, direction }: SortOrder<Field>,
): Row[] {
  const sign = direction === "ascending" ? 1 : -1;
  return rows.toSorted((one, other) => sign * compare(one[field], other[field]));
}

const compare = (one: string | number, other: string | number): number =>
  typeof one === "number" && typeof other === "number" ? one - other : collator.compare(String(one), String(other));
